#include "engine/edit/objects/evening_out.h"

#include <algorithm>

#include "engine/edit/core/workbench.h"
#include "engine/geometry/depth_map.h"
#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/weld.h"

namespace {

// False: it has no extent, seen from above.
bool FitBorders(Object3D& mesh, float cullSign) {
    constexpr int side = 512, wideBorder = 24, narrowBorder = 4;
    const bool takesAll = !HasSelectedFaces(mesh);
    Object3D used;
    std::vector<bool> isUsed(mesh.vertices.size());
    for (const ObjectFace& face : mesh.faces) {
        for (int corner = 0; corner < 3 && (takesAll || face.mark != 0); corner++) {
            isUsed[Corner(face, corner)] = true;
            used.vertices.push_back(mesh.vertices[Corner(face, corner)]);
        }
    }
    const ObjectBounds box = VertexBounds(used);
    const Vec3 size = box.max - box.min;
    if (!(size.x > TINY_EPSILON && size.z > TINY_EPSILON)) {
        return false;
    }
    const auto onMap = [&](const ObjectVertex& vertex) {
        return Vec3{(vertex.x - box.min.x) * (side - 1) / size.x,
                    (vertex.z - box.min.z) * (side - 1) / size.z, vertex.y};
    };
    std::vector<float> heights(size_t{side} * side, box.max.y);
    for (size_t i = 0; i < used.vertices.size(); i += 3) {
        RasterizeTriangleDepth(onMap(used.vertices[i]), onMap(used.vertices[i + 1]),
                               onMap(used.vertices[i + 2]), heights, side, DepthMode::KeepSmaller,
                               cullSign);
    }

    for (int i = 0; i < VertexCount(mesh); i++) {
        const Vec3 cell = onMap(mesh.vertices[i]);
        const float inside =
            std::trunc(std::min({cell.x, cell.y, side - 1 - std::trunc(std::max(cell.x, cell.y))}));
        if (!isUsed[i] || !(inside >= 0 && inside < wideBorder) || std::isnan(cell.x + cell.y)) {
            continue;
        }
        const float mean = GridRadialAverageWrapped(heights, side, static_cast<int>(cell.x),
                                                    static_cast<int>(cell.y), wideBorder);
        const float shift = (mean - cell.z) * (inside < narrowBorder ? 8.0f / 9 : 2.0f / 3);
        mesh.vertices[i].y += shift;
        for (VertexKey& key : mesh.keys) {
            key.vertices[i].position.y += shift;
        }
    }
    ComputeVertexNormals(mesh);
    mesh.changed = true;
    return true;
}

// The corners of small faces that don't touch each other move to their middle. False: there are
// none.
bool ShrinkSmallFaces(Object3D& mesh, float distance) {
    const std::vector<FaceNeighbours> neighbours = FindNeighbourFaces(mesh);
    std::vector<bool> stays(mesh.vertices.size());
    for (int i = 0; i < FaceCount(mesh); i++) {
        if (std::ranges::min(neighbours[i]) < 0) {
            stays[mesh.faces[i].n0] = stays[mesh.faces[i].n1] = stays[mesh.faces[i].n2] = true;
        }
    }
    bool shrankAny = false;
    for (const ObjectFace& face : mesh.faces) {
        const auto [a, b, c] = FaceCorners(mesh, face);
        const auto isShort = [distance](const Vec3& edge) { return Vec3Length(edge) < distance; };
        if (stays[face.n0] || stays[face.n1] || stays[face.n2] ||
            std::ranges::count_if(std::array{b - a, c - b, a - c}, isShort) < 2) {
            continue;
        }
        for (const int vertex : {face.n0, face.n1, face.n2}) {
            SetPosition(mesh.vertices[vertex], (a + b + c) * (1.0f / 3));
            stays[vertex] = shrankAny = true;
        }
    }
    return shrankAny;
}

std::unique_ptr<Object3D> WithoutSmallFaces(const Object3D& source, float distance) {
    std::unique_ptr<Object3D> mesh = MergeCloseVerticesDefault(source), result;
    while (mesh != nullptr && ShrinkSmallFaces(*mesh, distance)) {
        const int faceCount = FaceCount(*mesh);
        mesh = MergeCloseVerticesDefault(*ClusterVerticesDefault(*mesh));
        if (mesh == nullptr || FaceCount(*mesh) >= faceCount) {
            break;
        }
        result = DuplicateObject3D(*mesh);
    }
    return result;
}

} // namespace

Outcome MakeBordersFitAverage(Edit& edit) {
    for (const ObjectRef object : SingleTarget(edit.scene)) {
        Object3D& mesh = MeshOf(edit.scene, object);
        if (FitBorders(mesh, !object.added && mesh.status != roomStatus ? -1 : 1)) {
            JournalLine(edit, "BORDER SMOOTH");
            return Done("BORDER FIT");
        }
    }
    return NothingToDo();
}

Outcome CollapseSmallFaces(Edit& edit) {
    const float distance = edit.bench.shares.Get<MergeSettings>().mergeDistance;
    return RebuildMeshes(edit, CurrentTarget(edit.scene),
                         [distance](Object3D& mesh) { return WithoutSmallFaces(mesh, distance); });
}
