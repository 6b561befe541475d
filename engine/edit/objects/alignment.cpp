#include "engine/edit/objects/alignment.h"

#include <algorithm>

#include "engine/edit/objects/object_motion.h"
#include "engine/math/axes.h"

namespace {

// In the world, as if the object weren't turned.
float SideOf(const Object3D& mesh, const AlignOptions& options) {
    const auto coordinate = [&](const ObjectVertex& vertex) {
        return AxisValue(Position(vertex), options.axis);
    };
    const auto [smallest, largest] = std::ranges::minmax_element(mesh.vertices, {}, coordinate);
    return coordinate(options.largest ? *largest : *smallest) +
           AxisValue(Vec3{mesh.x, mesh.y, mesh.z}, options.axis);
}

void ShiftKey(VertexKey& key, const Vec3& shift) {
    for (KeyVertex& vertex : key.vertices) {
        vertex.position += shift;
    }
}

} // namespace

Outcome AlignSecondObject(Edit& edit, const AlignOptions& options) {
    SceneRecord& scene = edit.scene;
    const ObjectRef current = {false, scene.selectedObjectIndex[0]};
    const ObjectRef second = {false, scene.selectedObjectIndex[1]};
    if (scene.multiSelectMode || !ObjectExists(scene, current) || !ObjectExists(scene, second)) {
        return NothingToDo();
    }
    const Object3D& fixed = MeshOf(scene, current);
    const Object3D& moved = MeshOf(scene, second);
    if (fixed.vertices.empty() || moved.vertices.empty()) {
        return NothingToDo();
    }

    Vec3 shift;
    AxisValue(shift, options.axis) = SideOf(fixed, options) - SideOf(moved, options);
    TransformShape(edit, second, ShiftMatrix(shift));

    const std::string axis(1, "XYZ"[options.axis]);
    JournalLine(edit, (options.largest ? "ALIGNM" : "ALIGN") + axis);
    return Done("ALIGN /" + axis);
}

Outcome AlignKeysOnGround(Edit& edit) {
    const ObjectRef current = {false, edit.scene.selectedObjectIndex[0]};
    if (!ObjectExists(edit.scene, current)) {
        return NothingToDo();
    }
    Object3D& mesh = MeshOf(edit.scene, current);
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
    for (int i = 0; i < VertexCount(mesh); i++) {
        SetPosition(mesh.vertices[i], first[i].position);
    }
    mesh.changed = true;

    JournalLine(edit, "ALIGNGROUND");
    return Done("ALIGN TO GROUND");
}
