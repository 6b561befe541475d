#include "engine/edit/objects/arrangement.h"

#include <algorithm>
#include <cmath>

#include "engine/edit/objects/object_motion.h"
#include "engine/math/axes.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/object_bounds.h"
#include "engine/mesh/smooth_seams.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/scene_record.h"

namespace {

// The axis along which the box is shorter than along both others; -1: there is none.
int ShortestSide(const Vec3& size) {
    for (int axis = 0; axis < 3; axis++) {
        const float own = AxisValue(size, axis);
        if (own < AxisValue(size, (axis + 1) % 3) && own < AxisValue(size, (axis + 2) % 3)) {
            return axis;
        }
    }
    return -1;
}

} // namespace

Outcome ArrangeOnGrid(Edit& edit) {
    constexpr float spacingInRadii = 1.5f;
    const std::vector<ObjectRef> objects = MarkedObjects(edit.scene);
    if (!edit.scene.multiSelectMode || objects.empty()) {
        return NothingToDo();
    }
    float radius = 0;
    for (const ObjectRef object : objects) {
        radius = std::max(radius, HorizontalRadius(MeshOf(edit.scene, object)));
    }
    const int side = static_cast<int>(std::sqrt(static_cast<double>(objects.size())));
    std::vector<ObjectMove> moves;
    for (int k = 0; k < std::ssize(objects); k++) {
        const Vec3 place = {spacingInRadii * radius * static_cast<float>(k / side - side / 2), 0,
                            spacingInRadii * radius * static_cast<float>(k % side - side / 2)};
        moves.push_back({objects[k], {place, PlaceOf(ObjectOf(edit.scene, objects[k])).rotation}});
    }
    PlaceObjects(edit, moves);
    return Done();
}

Outcome FlattenToBounds(Edit& edit, bool toFarther) {
    const std::optional<ObjectRef> current = CurrentObject(edit.scene);
    if (!edit.scene.vertexSelectMode) {
        return Refused("You must select vertices.");
    }
    if (!current) {
        return NothingToDo();
    }
    Object3D& mesh = ObjectOf(edit.scene, *current);
    const ObjectBounds box = ComputeObjectWorldBounds(mesh);
    const int axis = ShortestSide(box.max - box.min);
    const auto selected = std::ranges::count_if(
        mesh.vertices, [](const auto& vertex) { return vertex.keyFlag != 0; });
    if (axis < 0 || selected == 0) {
        return NothingToDo();
    }
    float mean = 0;
    for (const ObjectVertex& vertex : mesh.vertices) {
        mean += vertex.keyFlag != 0 ? AxisValue(vertex.calcPosition, axis) : 0;
    }
    mean /= static_cast<float>(selected);
    const float low = AxisValue(box.min, axis), high = AxisValue(box.max, axis);
    const float sign = toFarther ? -1.0f : 1.0f;
    const float end = sign * std::abs(mean - low) >= sign * std::abs(mean - high) ? high : low;

    const Mat4 intoObject = Inverted(StandingPlacement(mesh));
    for (int i = 0; i < VertexCount(mesh); i++) {
        ObjectVertex& vertex = mesh.vertices[i];
        if (vertex.keyFlag == 0) {
            continue;
        }
        Vec3 place = vertex.calcPosition;
        AxisValue(place, axis) = end;
        const Vec3 shift = Transformed(place, intoObject) - Position(vertex);
        SetPosition(vertex, Position(vertex) + shift);
        for (VertexKey& key : mesh.keys) {
            key.vertices[i].position += shift;
        }
    }
    ComputeNormalsKeepingSeams(mesh);
    mesh.changed = true;
    return Done();
}

Outcome FitToPreviousOrigin(Edit& edit) {
    const std::optional<ObjectRef> current = CurrentObject(edit.scene);
    const std::optional<ObjectRef> second = SecondObject(edit.scene);
    if (edit.scene.multiSelectMode || !current || !second || current == second) {
        return NothingToDo();
    }
    MovePivot(edit, *current,
              {PlaceOf(ObjectOf(edit.scene, *second)).position,
               PlaceOf(ObjectOf(edit.scene, *current)).rotation});
    return Done("FIT OBJECT VERTICES");
}

Outcome FixPlacementOffset(Edit& edit, const Vec3& offset) {
    bool isDone = false;
    for (const bool added : {false, true}) {
        for (const ObjectRef object : AllObjects(edit.scene, added)) {
            const Mat4 unturn =
                Inverted(TurnMatrix(PlaceOf(ObjectOf(edit.scene, object)).rotation));
            TransformOnlyShape(edit, object, ShiftMatrix(Transformed(-offset, unturn)));
            isDone = true;
        }
    }
    return isDone ? Done() : NothingToDo();
}
