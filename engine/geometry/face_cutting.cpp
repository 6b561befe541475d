#include "engine/geometry/face_cutting.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <cstdint>
#include <unordered_map>
#include <utility>

#include "engine/geometry/face_pieces.h"
#include "engine/geometry/plane_split.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/new_faces.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/vertex_helpers.h"

namespace {

// One plane at work on the face set. Faces that share an edge share the vertex where it is cut.
class PlaneCut {
public:
    PlaneCut(FacePartitionTree& tree, const Vec3& normal, float distance, float thresholdScale)
        : tree(tree),
          normal(normal),
          distance(distance),
          threshold(TINY_EPSILON * thresholdScale) {}

    // Calls add(face, inFront) for the face, or for its pieces if the plane parts it: the first
    // takes its place, the others follow at the end of the set.
    template <typename Add>
    void Cut(int number, Add add) {
        const CutFace face = tree.cutFaces[number];
        std::array<float, 3> distances;
        for (int i = 0; i < 3; i++) {
            const Vec3& corner = tree.cutVertices[face.vertices[i]].calcPosition;
            distances[i] = Vec3Dot(corner, normal) + distance;
        }
        const PlaneSplit split = FindPlaneSplit(distances, threshold);
        if (split.lone < 0) {
            add(number, split.loneInFront);
            return;
        }
        const int corner = face.vertices[split.lone];
        const int next = face.vertices[(split.lone + 1) % 3];
        const int previous = face.vertices[(split.lone + 2) % 3];
        const int p = CutEdge(corner, next, split.alongNext);
        const int r = CutEdge(corner, previous, split.alongPrevious);

        struct Piece {
            std::array<int, 3> vertices;
            bool inFront;
        };
        const std::array<Piece, 3> pieces = {Piece{{corner, p, r}, split.loneInFront},
                                             Piece{{r, p, next}, !split.loneInFront},
                                             Piece{{r, next, previous}, !split.loneInFront}};
        const auto hasArea = [](const Piece& piece) {
            const auto [a, b, c] = piece.vertices;
            return a != b && b != c && c != a;
        };
        const bool isParted = std::count_if(pieces.begin(), pieces.end(), hasArea) > 1;
        bool isFirst = true;
        for (const Piece& piece : pieces) {
            if (!hasArea(piece)) {
                continue; // the cut goes through a corner
            }
            int pieceNumber = number;
            if (!isFirst) {
                pieceNumber = static_cast<int>(tree.cutFaces.size());
                tree.cutFaces.push_back(face);
            }
            isFirst = false;
            tree.cutFaces[pieceNumber].vertices = piece.vertices;
            tree.cutFaces[pieceNumber].isSplit |= isParted;
            add(pieceNumber, piece.inFront);
        }
    }

private:
    // The vertex where the plane cuts the edge: one of its ends if it is close.
    int CutEdge(int from, int to, float along) {
        if (along < TINY_EPSILON) {
            return from;
        }
        if (along > 1 - TINY_EPSILON) {
            return to;
        }
        const uint64_t key = static_cast<uint64_t>(std::min(from, to)) << 32 |
                             static_cast<uint32_t>(std::max(from, to));
        const auto [entry, isNew] =
            cutEdges.try_emplace(key, static_cast<int>(tree.cutVertices.size()));
        if (isNew) {
            const CutVertex& a = tree.cutVertices[from];
            const CutVertex& b = tree.cutVertices[to];
            const CutVertex vertex = {
                .position = a.position + (b.position - a.position) * along,
                .calcPosition = a.calcPosition + (b.calcPosition - a.calcPosition) * along,
                .map = a.map + (b.map - a.map) * along,
                .source = along > 0.5f ? b.source : a.source,
                .from = from,
                .to = to,
                .along = along};
            tree.cutVertices.push_back(vertex);
        }
        return entry->second;
    }

    FacePartitionTree& tree;
    Vec3 normal;
    float distance, threshold;
    std::unordered_map<uint64_t, int> cutEdges; // by their ends
};

// The object's vertices come first in the tree, so the number leads to either list.
const ObjectVertex& SkinAt(const Object3D& object, const std::vector<ObjectVertex>& added,
                           int number) {
    const int count = VertexCount(object);
    return number < count ? object.vertices[number] : added[number - count];
}

// Of the vertices that the cuts added: only weights and bones.
std::vector<ObjectVertex> MakeSkinOfCuts(const FacePartitionTree& tree, const Object3D& object) {
    std::vector<ObjectVertex> added;
    for (size_t i = object.vertices.size(); i < tree.cutVertices.size(); i++) {
        const CutVertex& cut = tree.cutVertices[i];
        ObjectVertex vertex;
        BindToMean(vertex,
                   std::array{&SkinAt(object, added, cut.from), &SkinAt(object, added, cut.to)},
                   std::array{1 - cut.along, cut.along});
        added.push_back(vertex);
    }
    return added;
}

void AppendCutVertices(Object3D& result, const FacePartitionTree& tree, const Object3D& object,
                       const std::vector<int>& numbers) {
    const std::vector<ObjectVertex> added = MakeSkinOfCuts(tree, object);
    for (const int number : numbers) {
        const CutVertex& cut = tree.cutVertices[number];
        ObjectVertex& vertex = result.vertices.emplace_back();
        SetPosition(vertex, cut.position);
        vertex.calcPosition = cut.calcPosition;
        vertex.u = cut.map.x;
        vertex.v = cut.map.y;
        const ObjectVertex& skin = SkinAt(object, added, number);
        vertex.weights = skin.weights;
        vertex.bones = skin.bones;
    }
    for (const VertexKey& key : object.keys) {
        std::vector<Vec3> positions;
        for (const CutVertex& cut : tree.cutVertices) {
            const Vec3 position =
                cut.from < 0
                    ? key.vertices[cut.source].position
                    : positions[cut.from] + (positions[cut.to] - positions[cut.from]) * cut.along;
            positions.push_back(position);
        }
        VertexKey& newKey = result.keys.emplace_back();
        newKey.name = key.name;
        for (const int number : numbers) {
            newKey.vertices.push_back({positions[number], {}});
        }
    }
}

} // namespace

void CutFacesByTree(FacePartitionTree& tree, float thresholdScale, const JobControl* control) {
    assert(std::ranges::all_of(tree.cutFaces, [](const CutFace& face) { return face.tag == 0; }));
    if (tree.nodes.empty()) {
        return;
    }
    struct Task {
        int node; // or leaf
        std::vector<int> faces;
    };
    std::vector<Task> tasks;
    Task& root = tasks.emplace_back();
    for (int i = 0; i < static_cast<int>(tree.cutFaces.size()); i++) {
        root.faces.push_back(i);
    }
    while (!tasks.empty() && !IsCancelled(control)) {
        const Task task = std::move(tasks.back());
        tasks.pop_back();
        if (task.node < 0) {
            for (const int face : task.faces) {
                tree.cutFaces[face].tag = task.node == insideLeaf ? cutFaceInside : cutFaceOutside;
            }
            continue;
        }
        const PartitionNode node = tree.nodes[task.node];
        Task front = {node.front, {}}, back = {node.back, {}};
        PlaneCut plane(tree, node.normal, node.distance, thresholdScale);
        for (const int face : task.faces) {
            plane.Cut(face, [&](int piece, bool inFront) {
                (inFront ? front : back).faces.push_back(piece);
            });
        }
        for (Task* side : {&back, &front}) {
            if (!side->faces.empty()) {
                tasks.push_back(std::move(*side));
            }
        }
    }
}

int FindLeafOfFace(std::span<const PartitionNode> nodes, const std::array<Vec3, 3>& corners,
                   float thresholdScale) {
    const float threshold = TINY_EPSILON * thresholdScale;
    int node = nodes.empty() ? outsideLeaf : 0;
    while (node >= 0) {
        const PartitionNode& plane = nodes[node];
        const auto isInFront = [&](const Vec3& corner) {
            return Vec3Dot(corner, plane.normal) + plane.distance > threshold;
        };
        const bool inFront = isInFront(corners[0]);
        if (isInFront(corners[1]) != inFront || isInFront(corners[2]) != inFront) {
            break;
        }
        node = inFront ? plane.front : plane.back;
    }
    return node;
}

void CollectPartitionPlanes(FacePartitionTree& tree, const JobControl* control) {
    std::vector<int> open;
    if (!tree.nodes.empty()) {
        open.push_back(0);
    }
    while (!open.empty() && !IsCancelled(control)) {
        const PartitionNode& node = tree.nodes[open.back()];
        open.pop_back();
        const auto isSame = [&](const Vec4& plane) {
            const float dot = Vec3Dot(node.normal, {plane.x, plane.y, plane.z});
            return (dot > 1 - TINY_EPSILON && std::fabs(node.distance - plane.w) < TINY_EPSILON) ||
                   (dot < TINY_EPSILON - 1 && std::fabs(node.distance + plane.w) < TINY_EPSILON);
        };
        if (std::none_of(tree.planes.begin(), tree.planes.end(), isSame)) {
            Vec4& plane = tree.planes.emplace_back();
            plane = {node.normal.x, node.normal.y, node.normal.z, node.distance};
            Vec3NormalizeFast(plane);
        }
        for (const int child : {node.back, node.front}) {
            if (child >= 0) {
                open.push_back(child);
            }
        }
    }
}

bool SliceFacesByPlanes(FacePartitionTree& tree, int firstPlane, float thresholdScale,
                        const JobControl* control) {
    assert(firstPlane >= 0 && firstPlane <= std::ssize(tree.planes));
    for (size_t i = firstPlane; i < tree.planes.size() && !IsCancelled(control); i++) {
        const Vec4& plane = tree.planes[i];
        PlaneCut cut(tree, {plane.x, plane.y, plane.z}, plane.w, thresholdScale);
        const int faceCount = static_cast<int>(tree.cutFaces.size());
        for (int face = 0; face < faceCount; face++) {
            cut.Cut(face, [](int, bool) {});
        }
        if (std::ssize(tree.cutFaces) > mostNewFaces) {
            return false;
        }
    }
    return true;
}

std::array<Vec3, 3> CutFaceCorners(const FacePartitionTree& tree, const CutFace& face) {
    return {tree.cutVertices[face.vertices[0]].calcPosition,
            tree.cutVertices[face.vertices[1]].calcPosition,
            tree.cutVertices[face.vertices[2]].calcPosition};
}

bool IsCutFaceInside(const FacePartitionTree& tree, const CutFace& face) {
    return IsFaceCentroidInside(tree, CutFaceCorners(tree, face), 0);
}

std::unique_ptr<Object3D> BuildCutObject(const FacePartitionTree& tree, const Object3D& object,
                                         std::span<const int> cutFaces) {
    assert(HasWholeKeys(object) &&
           AreDifferentAndBelow(cutFaces, static_cast<int>(tree.cutFaces.size())));
    if (cutFaces.empty()) {
        return nullptr;
    }
    auto result = std::make_unique<Object3D>();
    std::vector<int> newNumbers(tree.cutVertices.size(), -1);
    std::vector<int> used;
    for (const int number : cutFaces) {
        const CutFace& cut = tree.cutFaces[number];
        const ObjectFace& source = object.faces[cut.source];
        const std::array<Vec3, 3> sourceCorners = FaceCalcCorners(object, source);
        ObjectFace& face = result->faces.emplace_back(MakeFaceLike(source));
        for (int corner = 0; corner < 3; corner++) {
            const int vertex = cut.vertices[corner];
            if (newNumbers[vertex] < 0) {
                newNumbers[vertex] = static_cast<int>(used.size());
                used.push_back(vertex);
            }
            Corner(face, corner) = newNumbers[vertex];
            face.map[corner] =
                Blend(source.map, FindShares(sourceCorners, tree.cutVertices[vertex].calcPosition));
        }
    }
    CopyObjectHeader(*result, object);
    result->booleanValue = object.booleanValue;
    AppendCutVertices(*result, tree, object, used);
    ComputeVertexNormals(*result);
    assert(IsSoundMesh(*result));
    return result;
}
