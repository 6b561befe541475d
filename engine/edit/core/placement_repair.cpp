#include "engine/edit/core/placement_repair.h"

#include <cmath>

namespace {

bool IsNan(const ObjectVertex& vertex) {
    return std::isnan(vertex.x) || std::isnan(vertex.y) || std::isnan(vertex.z);
}

void RemoveNanVertices(Object3D& mesh) {
    std::vector<int> kept;
    std::vector<int> newNumbers(mesh.vertices.size(), -1);
    for (int i = 0; i < VertexCount(mesh); i++) {
        if (!IsNan(mesh.vertices[i])) {
            newNumbers[i] = static_cast<int>(kept.size());
            kept.push_back(i);
        }
    }
    if (kept.size() == mesh.vertices.size()) {
        return;
    }
    Object3D sound;
    CopyVertices(sound, mesh, kept);
    mesh.vertices = std::move(sound.vertices);
    mesh.keys = std::move(sound.keys);
    for (ObjectFace& face : mesh.faces) {
        SetFaceIndices(face, newNumbers[face.n0], newNumbers[face.n1], newNumbers[face.n2]);
        face.neighbour.fill(-1);
    }
    std::erase_if(mesh.faces,
                  [](const ObjectFace& face) { return face.n0 < 0 || face.n1 < 0 || face.n2 < 0; });
    mesh.hasNeighbours = false;
}

} // namespace

bool RepairNanPlacement(Object3D& mesh) {
    bool wasNan = false;
    for (float* value : {&mesh.x, &mesh.y, &mesh.z, &mesh.rx, &mesh.ry, &mesh.rz}) {
        if (std::isnan(*value)) {
            *value = 0;
            wasNan = true;
        }
    }
    if (wasNan) {
        RemoveNanVertices(mesh);
        mesh.changed = true;
    }
    return wasNan;
}

int RepairNanPlacements(SceneRecord& scene) {
    int repaired = 0;
    for (const auto* table : {&scene.worldObjects, &scene.addedObjects}) {
        for (const std::unique_ptr<Object3D>& mesh : *table) {
            repaired += RepairNanPlacement(*mesh) ? 1 : 0;
        }
    }
    return repaired;
}
