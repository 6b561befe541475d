#include "engine/edit/meshes/face_creation.h"

#include <algorithm>

#include "engine/edit/core/instances.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/object_merge.h"
#include "engine/mesh/smooth_seams.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/scene_record.h"

namespace {

// It moves with its new neighbour, if that follows bones.
int CopyVertex(Object3D& mesh, const ObjectVertex& source, const Mat4& toMesh, int neighbour) {
    ObjectVertex vertex;
    SetPosition(vertex, Transformed(Position(source), toMesh));
    vertex.u = source.u;
    vertex.v = source.v;
    if (neighbour >= 0) {
        vertex.weights = mesh.vertices[neighbour].weights;
        vertex.bones = mesh.vertices[neighbour].bones;
    }
    for (VertexKey& key : mesh.keys) {
        key.vertices.push_back({Position(vertex), {}});
    }
    mesh.vertices.push_back(vertex);
    return VertexCount(mesh) - 1;
}

} // namespace

Outcome CreateFace(Edit& edit, const NewFace& face) {
    SceneRecord& scene = edit.scene;
    const ScopedValue table(scene.editTargetAdded, face.isAdded);
    const std::optional<ObjectRef> current = CurrentObject(scene), second = SecondObject(scene);
    if (!current) {
        return NothingToDo();
    }
    std::array<int, 3> corners = face.vertices;
    for (const int corner : corners) {
        const std::optional<ObjectRef> owner = corner >= 0 ? current : second;
        if (!owner || std::max(corner, ~corner) >= VertexCount(MeshOf(scene, *owner))) {
            return NothingToDo();
        }
    }
    if (Outcome checked = CheckOwnMeshes(scene, {*current}); !IsDone(checked)) {
        return checked;
    }
    if (corners[0] == corners[1] || corners[1] == corners[2] || corners[2] == corners[0]) {
        return NothingToDo();
    }
    JournalLine(edit, "CREATEFACE " + std::to_string(corners[0]) + " " +
                          std::to_string(corners[1]) + " " + std::to_string(corners[2]) +
                          (face.texture >= 0 ? " TEXTURE " + std::to_string(face.texture) : "") +
                          (face.isAdded ? " ADDED" : ""));

    Object3D& mesh = ObjectOf(scene, *current);
    const int texture = face.texture >= 0    ? face.texture
                        : mesh.faces.empty() ? 0
                                             : mesh.faces.back().nt;
    const int neighbour = std::ranges::max(corners);
    for (int& corner : corners) {
        if (corner < 0) {
            Mat4 toMesh;
            Mat4Inverse(toMesh, StandingPlacement(mesh));
            Mat4 fromOther;
            Mat4Multiply(fromOther, StandingPlacement(ObjectOf(scene, *second)), toMesh);
            const ObjectVertex source = MeshOf(scene, *second).vertices[~corner];
            corner = CopyVertex(mesh, source, fromOther, neighbour);
        }
    }
    if (IsStoredInsideOut(scene, *current)) {
        std::swap(corners[0], corners[2]);
    }
    ObjectFace added;
    SetFaceIndices(added, corners[0], corners[1], corners[2]);
    added.nt = static_cast<int16_t>(texture);
    mesh.faces.push_back(added);
    mesh.hasNeighbours = false;
    ComputeNormalsKeepingSeams(mesh);
    mesh.changed = true;
    return Done("CREATE A FACE");
}
