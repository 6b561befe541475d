#include "engine/edit/meshes/face_creation.h"

#include <algorithm>

#include "engine/edit/objects/object_motion.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object_merge.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/object_tables.h"

namespace {

std::optional<ObjectRef> SelectedWorldObject(const SceneRecord& scene, int which) {
    const ObjectRef object = {false, scene.selectedObjectIndex[which]};
    return !scene.vegetalEditMode && ObjectExists(scene, object) ? std::optional(object)
                                                                 : std::nullopt;
}

} // namespace

Outcome CreateFace(Edit& edit, const std::array<int, 3>& vertices) {
    SceneRecord& scene = edit.scene;
    const std::optional<ObjectRef> current = SelectedWorldObject(scene, 0);
    const std::optional<ObjectRef> second = SelectedWorldObject(scene, 1);
    if (!current) {
        return NothingToDo();
    }
    Object3D& mesh = MeshOf(scene, *current);
    const int ownCount = VertexCount(mesh);
    const int otherCount = second ? VertexCount(MeshOf(scene, *second)) : 0;
    const auto isThere = [&](int vertex) {
        return vertex >= 0 ? vertex < ownCount : vertex >= -otherCount;
    };
    const auto [a, b, c] = vertices;
    if (!std::ranges::all_of(vertices, isThere) || a == b || b == c || c == a) {
        return NothingToDo();
    }
    JournalCommandInt3(edit, "CREATEFACE", a, b, c);

    std::array<int, 3> corners = vertices;
    for (int& corner : corners) {
        if (corner >= 0) {
            continue;
        }
        const Object3D& other = MeshOf(scene, *second);
        const Vec3 place = Transformed(
            Transformed(Position(other.vertices[-(corner + 1)]), ObjectPlacement(other)),
            Inverted(ObjectPlacement(mesh)));
        ObjectVertex vertex;
        SetPosition(vertex, place);
        corner = VertexCount(mesh);
        mesh.vertices.push_back(vertex);
        for (VertexKey& key : mesh.keys) {
            key.vertices.push_back({place, {}});
        }
    }
    const int16_t texture = mesh.faces.empty() ? int16_t{0} : mesh.faces.back().nt;
    AppendFace(mesh, corners[0], corners[1], corners[2]);
    mesh.faces.back().nt = texture;
    ComputeVertexNormals(mesh);
    mesh.changed = true;
    return Done();
}
