#include "engine/edit/objects/evening_out.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "engine/edit/core/instances.h"
#include "engine/edit/core/workbench.h"
#include "engine/geometry/boundary_loops.h"
#include "engine/geometry/depth_map.h"
#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/smooth_seams.h"
#include "engine/mesh/vertex_places.h"
#include "engine/mesh/weld.h"
#include "engine/scene/scene_objects.h"
#include "engine/scene/scene_record.h"

namespace {

// The selected faces, or all, seen from above.
struct HeightMap {
    int side = 0;
    ObjectBounds box;
    std::vector<bool> isUsed;   // vertices, with all others at their places
    std::vector<float> heights; // the least y in each cell; the largest of all where nothing is
};

// x and y are cells, z is the height.
Vec3 OnMap(const HeightMap& map, const ObjectVertex& vertex) {
    const Vec3 size = map.box.max - map.box.min;
    const auto last = static_cast<float>(map.side - 1);
    return {(vertex.x - map.box.min.x) * last / size.x, (vertex.z - map.box.min.z) * last / size.z,
            vertex.y};
}

// Nothing: they have no extent, or no border.
std::optional<HeightMap> DrawHeightMap(const Object3D& mesh, int side, float cullSign) {
    const bool takesAll = !HasSelectedFaces(mesh);
    HeightMap map = {.side = side, .isUsed = std::vector<bool>(mesh.vertices.size())};
    Object3D used;
    for (const ObjectFace& face : mesh.faces) {
        if (!takesAll && face.mark == 0) {
            continue;
        }
        const int first = VertexCount(used);
        SetFaceIndices(used.faces.emplace_back(face), first, first + 1, first + 2);
        for (const int vertex : {face.n0, face.n1, face.n2}) {
            map.isUsed[vertex] = true;
            used.vertices.push_back(mesh.vertices[vertex]);
        }
    }
    const std::vector<int> places = FindVertexPlaces(mesh);
    std::vector<bool> isPlaceUsed(mesh.vertices.size());
    for (int i = 0; i < VertexCount(mesh); i++) {
        isPlaceUsed[places[i]] = isPlaceUsed[places[i]] || map.isUsed[i];
    }
    for (int i = 0; i < VertexCount(mesh); i++) {
        map.isUsed[i] = isPlaceUsed[places[i]];
    }
    map.box = VertexBounds(used);
    const Vec3 size = map.box.max - map.box.min;
    if (!(size.x > TINY_EPSILON && size.z > TINY_EPSILON) || !HasOuterBorder(used)) {
        return std::nullopt;
    }
    map.heights.assign(static_cast<size_t>(side) * static_cast<size_t>(side), map.box.max.y);
    for (size_t i = 0; i < used.vertices.size(); i += 3) {
        RasterizeTriangleDepth(OnMap(map, used.vertices[i]), OnMap(map, used.vertices[i + 1]),
                               OnMap(map, used.vertices[i + 2]), map.heights, side,
                               DepthMode::KeepSmaller, cullSign);
    }
    return map;
}

// Calls for the height of each used vertex, and moves it there with its keys.
template <typename HeightOf>
void MoveHeights(Object3D& mesh, const HeightMap& map, HeightOf heightOf) {
    for (int i = 0; i < VertexCount(mesh); i++) {
        const Vec3 cell = OnMap(map, mesh.vertices[i]);
        if (!map.isUsed[i] || !std::isfinite(cell.x + cell.y + cell.z)) {
            continue;
        }
        const float shift = heightOf(cell) - cell.z;
        mesh.vertices[i].y += shift;
        for (VertexKey& key : mesh.keys) {
            key.vertices[i].position.y += shift;
        }
    }
    ComputeNormalsKeepingSeams(mesh);
    mesh.changed = true;
}

bool FitBorders(Object3D& mesh, float cullSign) {
    constexpr int side = 512, wideBorder = 24, narrowBorder = 4;
    const std::optional<HeightMap> map = DrawHeightMap(mesh, side, cullSign);
    if (!map) {
        return false;
    }
    MoveHeights(mesh, *map, [&](const Vec3& cell) {
        const float inside =
            std::trunc(std::min({cell.x, cell.y, side - 1 - std::trunc(std::max(cell.x, cell.y))}));
        if (!(inside >= 0 && inside < wideBorder)) {
            return cell.z;
        }
        const float mean = GridRadialAverageWrapped(map->heights, side, static_cast<int>(cell.x),
                                                    static_cast<int>(cell.y), wideBorder);
        return cell.z + (mean - cell.z) * (inside < narrowBorder ? 8.0f / 9 : 2.0f / 3);
    });
    return true;
}

bool SmoothHeights(Object3D& mesh, float cullSign) {
    constexpr int side = 256, radius = 16;
    const std::optional<HeightMap> map = DrawHeightMap(mesh, side, cullSign);
    if (!map) {
        return false;
    }
    std::vector<std::optional<float>> means(map->heights.size()); // of cells that were asked for
    MoveHeights(mesh, *map, [&](const Vec3& cell) {
        const int x = static_cast<int>(cell.x), y = static_cast<int>(cell.y);
        std::optional<float>& mean = means[x + side * y];
        if (!mean) {
            mean = GridRadialAverageClamped(map->heights, side, x, y, radius);
        }
        return cell.z + (*mean - cell.z) * (2.0f / 3);
    });
    return true;
}

// Vertices that stand closer together than any that an edge joins. False: no edge has a length.
bool JoinClosePlaces(Object3D& mesh) {
    constexpr float partOfEdge = 0.94f, partOfRadius = 0.01f;
    // What is left of collapsed faces doesn't say how fine the mesh is.
    const float ignored = std::min(COARSE_EPSILON, partOfRadius * ObjectRadius(mesh));
    float shortest = std::numeric_limits<float>::infinity();
    for (const ObjectFace& face : mesh.faces) {
        const auto [a, b, c] = FaceCorners(mesh, face);
        for (const float length : {Vec3Length(b - a), Vec3Length(c - b), Vec3Length(a - c)}) {
            shortest = length > ignored ? std::min(shortest, length) : shortest;
        }
    }
    if (!std::isfinite(shortest)) {
        return false;
    }
    WeldRules rules;
    rules.distanceSquared = partOfEdge * shortest * partOfEdge * shortest;
    const std::vector<int> targets = FindWeldTargets(mesh, rules);
    for (int i = 0; i < VertexCount(mesh); i++) {
        SetPosition(mesh.vertices[i], Position(mesh.vertices[targets[i]]));
        for (VertexKey& key : mesh.keys) {
            key.vertices[i].position = key.vertices[targets[i]].position;
        }
    }
    ComputeNormalsKeepingSeams(mesh);
    mesh.changed = true;
    return true;
}

float CullSignOf(const SceneRecord& scene, ObjectRef object) {
    return IsStoredInsideOut(scene, object) ? -1.0f : 1.0f;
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
    const std::vector<ObjectRef> target = SingleTarget(edit.scene);
    if (Outcome checked = CheckOwnMeshes(edit.scene, target); !IsDone(checked)) {
        return checked;
    }
    if (!FitBorders(ObjectOf(edit.scene, target.front()), CullSignOf(edit.scene, target.front()))) {
        return Refused(noTerrainMessage);
    }
    JournalLine(edit, "BORDER SMOOTH");
    return Done("BORDER FIT");
}

Outcome SmoothVerticalMesh(Edit& edit) {
    const std::vector<ObjectRef> target = SingleTarget(edit.scene);
    if (Outcome checked = CheckOwnMeshes(edit.scene, target); !IsDone(checked)) {
        return checked;
    }
    return SmoothHeights(ObjectOf(edit.scene, target.front()),
                         CullSignOf(edit.scene, target.front()))
               ? Done("SMOOTH VERTICAL")
               : Refused(noTerrainMessage);
}

Outcome MakeFitToCloseVertices(Edit& edit) {
    const std::vector<ObjectRef> target = SingleTarget(edit.scene);
    if (Outcome checked = CheckOwnMeshes(edit.scene, target); !IsDone(checked)) {
        return checked;
    }
    return JoinClosePlaces(ObjectOf(edit.scene, target.front())) ? Done("FIT CLOSE VERTICES")
                                                                 : NothingToDo();
}

Outcome CollapseSmallFaces(Edit& edit) {
    const float distance = edit.bench.shares.Get<MergeSettings>().mergeDistance;
    return RebuildMeshes(edit, CurrentTarget(edit.scene), ShapeIs::Other,
                         [distance](Object3D& mesh) { return WithoutSmallFaces(mesh, distance); });
}
