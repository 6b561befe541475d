#include "engine/edit/objects/alignment.h"

#include <algorithm>
#include <optional>

#include "engine/edit/objects/object_motion.h"
#include "engine/math/axes.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/vertex_keys.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/shown_shapes.h"

namespace {

// Along the axis of the world.
float SideOf(SceneRecord& scene, ObjectRef object, const AlignOptions& options) {
    const ObjectBounds bounds = BoundsInWorld(scene, object);
    return AxisValue(options.largest ? bounds.max : bounds.min, options.axis);
}

void ShiftKey(VertexKey& key, const Vec3& shift) {
    for (KeyVertex& vertex : key.vertices) {
        vertex.position += shift;
    }
}

} // namespace

Outcome AlignSecondObject(Edit& edit, const AlignOptions& options) {
    SceneRecord& scene = edit.scene;
    const std::optional<ObjectRef> current = CurrentObject(scene), second = SecondObject(scene);
    if (scene.multiSelectMode || !current || !second || MeshOf(scene, *current).vertices.empty() ||
        MeshOf(scene, *second).vertices.empty()) {
        return NothingToDo();
    }

    Vec3 shift;
    AxisValue(shift, options.axis) =
        SideOf(scene, *current, options) - SideOf(scene, *second, options);
    if (second->added) { // others may show its shape
        MoveObjects(edit, {*second}, ShiftMatrix(shift));
    } else {
        const Mat4 intoObject = Inverted(TurnMatrix(PlaceOf(ObjectOf(scene, *second)).rotation));
        TransformShape(edit, *second, ShiftMatrix(Transformed(shift, intoObject)));
    }

    const std::string axis(1, "XYZ"[options.axis]);
    JournalLine(edit, (options.largest ? "ALIGNM" : "ALIGN") + axis);
    return Done("ALIGN /" + axis);
}

Outcome AlignKeysOnGround(Edit& edit) {
    const ObjectRef current = {false, edit.scene.selectedObjectIndex[0]};
    if (!ObjectExists(edit.scene, current)) {
        return NothingToDo();
    }
    Object3D& mesh = ObjectOf(edit.scene, current);
    if (mesh.keys.empty() || mesh.vertices.empty()) {
        return NothingToDo();
    }

    const std::vector<KeyVertex>& first = mesh.keys.front().vertices;
    const auto height = [](const KeyVertex& vertex) { return vertex.position.y; };
    const auto lowest = std::ranges::max_element(first, {}, height) - first.begin();
    const Vec3 ground = first[lowest].position;
    for (VertexKey& key : mesh.keys) {
        ShiftKey(key, ground - key.vertices[lowest].position);
    }
    ApplyAnimationKey(mesh,
                      std::clamp(StateOf(edit.scene, current).morphKey1, 0, KeyCount(mesh) - 1));

    JournalLine(edit, "ALIGNGROUND");
    return Done("ALIGN TO GROUND");
}
