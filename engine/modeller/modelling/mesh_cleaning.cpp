#include "engine/modeller/modelling/mesh_cleaning.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <cstdint>
#include <map>
#include <unordered_set>

#include "engine/math/joined_items.h"
#include "engine/mesh/face_cleaning.h"
#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/face_tree.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object_merge.h"
#include "engine/mesh/ray_tests.h"
#include "engine/mesh/smooth_seams.h"
#include "engine/mesh/transforms.h"
#include "engine/mesh/vertex_helpers.h"
#include "engine/mesh/vertex_places.h"
#include "engine/mesh/weld.h"

namespace {

void ClearMarks(Object3D& object) {
    for (ObjectFace& face : object.faces) {
        face.tag = face.mark = 0;
    }
    for (ObjectVertex& vertex : object.vertices) {
        vertex.tag = vertex.keyFlag = 0;
    }
}

// Twice the area of a face, by its longest edge: how wide it is.
float FaceWidth(const std::array<Vec3, 3>& corners, float longestEdge) {
    const auto& [p0, p1, p2] = corners;
    return longestEdge > 0 ? Vec3Length(Cross(p1 - p0, p2 - p0)) / longestEdge : 0;
}

// A corner of the face that lies at neither place.
int ThirdPlace(const ObjectFace& face, const std::vector<int>& places, int a, int b) {
    for (int corner = 0; corner < 3; corner++) {
        const int place = places[Corner(face, corner)];
        if (place != a && place != b) {
            return place;
        }
    }
    return a;
}

constexpr float parallel = 0.99f; // of unit normals

// Both lie on the same side of their edge. What is only the other side of a face doesn't count.
bool IsFoldedOnto(const Object3D& object, const std::vector<int>& places, const ObjectFace& face,
                  int edge) {
    const ObjectFace& other = object.faces[face.neighbour[edge]];
    const int a = places[Corner(face, edge)], b = places[Corner(face, (edge + 1) % 3)];
    const int third = ThirdPlace(face, places, a, b), otherThird = ThirdPlace(other, places, a, b);
    if (third == otherThird || std::abs(Vec3Dot(face.normal, other.normal)) < parallel) {
        return false;
    }
    const Vec3 start = Position(object.vertices[a]);
    const Vec3 way = Position(object.vertices[b]) - start;
    return Vec3Dot(Cross(way, Position(object.vertices[third]) - start),
                   Cross(way, Position(object.vertices[otherThird]) - start)) > 0;
}

// Flat pieces that are covered by their own backs, as leaves and flags are, aren't folded. Their
// two sides may be divided differently.
void ForgetTwoSided(const Object3D& object, const std::vector<int>& places,
                    std::vector<bool>& isFolded) {
    std::vector<std::array<int, 3>> corners;
    for (const ObjectFace& face : object.faces) {
        corners.push_back({places[face.n0], places[face.n1], places[face.n2]});
    }
    const std::vector<SharedEdge> edges = FindSharedEdges(corners, VertexCount(object));
    const auto isFlat = [&](const SharedEdge& edge) {
        return edge.otherFace >= 0 &&
               std::abs(Vec3Dot(object.faces[edge.face].normal,
                                object.faces[edge.otherFace].normal)) >= parallel;
    };

    JoinedItems pieces(corners.size());
    for (const SharedEdge& edge : edges) {
        if (isFlat(edge)) {
            pieces.Join(edge.face, edge.otherFace);
        }
    }
    std::vector<bool> hasFolded(corners.size()), isOpen(corners.size());
    for (int face = 0; face < FaceCount(object); face++) {
        hasFolded[pieces.FirstOf(face)] = hasFolded[pieces.FirstOf(face)] || isFolded[face];
    }

    // Around a covered piece as many faces run along each edge as run back.
    std::map<std::array<int, 3>, int> border; // of a piece, between two places
    for (const SharedEdge& edge : edges) {
        const int from = corners[edge.face][edge.edge],
                  to = corners[edge.face][(edge.edge + 1) % 3];
        for (const auto& [face, way] : {std::pair(edge.face, 1), {edge.otherFace, -1}}) {
            if (face >= 0 && !isFlat(edge) && hasFolded[pieces.FirstOf(face)]) {
                border[{pieces.FirstOf(face), std::min(from, to), std::max(from, to)}] +=
                    from < to ? way : -way;
            }
        }
    }
    for (const auto& [edge, difference] : border) {
        isOpen[edge[0]] = isOpen[edge[0]] || difference != 0;
    }
    for (int face = 0; face < FaceCount(object); face++) {
        isFolded[face] = isFolded[face] && isOpen[pieces.FirstOf(face)];
    }
}

// Those that lie on their neighbours. Builds the neighbour slots.
std::vector<bool> FindFoldedFaces(Object3D& object) {
    BuildFaceNeighboursWelded(object);
    const std::vector<int> places = FindVertexPlaces(object);
    std::vector<bool> isFolded(object.faces.size());
    for (int i = 0; i < FaceCount(object); i++) {
        const ObjectFace& face = object.faces[i];
        for (int edge = 0; edge < 3; edge++) {
            isFolded[i] = isFolded[i] ||
                          (face.neighbour[edge] >= 0 && IsFoldedOnto(object, places, face, edge));
        }
    }
    if (std::ranges::count(isFolded, true) > 0) {
        ForgetTwoSided(object, places, isFolded);
    }
    return isFolded;
}

// What tiny objects are enlarged by, as merging flat faces has fixed tolerances. A power of two, so
// that no position is rounded.
float WorkingScale(const Object3D& object) {
    constexpr float smallest = 0.5f;
    const ObjectBounds bounds = VertexBounds(object);
    const float size = Vec3Length(bounds.max - bounds.min);
    return size > 0 && size < smallest ? std::exp2(-std::floor(std::log2(size))) : 1;
}

// Cleans an enlarged copy, and gives the result its size back.
template <typename Clean>
std::unique_ptr<Object3D> CleanAtWorkingSize(const Object3D& source, Clean clean) {
    assert(IsSoundMesh(source));
    const float scale = WorkingScale(source);
    const std::unique_ptr<Object3D> copy = DuplicateObject3D(source);
    ClearMarks(*copy);
    ScaleVertexPositions(*copy, scale);
    std::unique_ptr<Object3D> result = clean(*copy);
    if (result != nullptr) {
        ScaleVertexPositions(*result, 1 / scale);
    }
    return result;
}

uint64_t EdgeKey(int a, int b) {
    return static_cast<uint64_t>(a) << 32 | static_cast<uint32_t>(b);
}

std::unique_ptr<Object3D> Optimize(const Object3D& copy, bool keepsBorder) {
    std::unique_ptr<Object3D> welded =
        MergeCloseVertices(copy, WeldDistance(copy), SMALL_EPSILON, true);
    if (welded == nullptr) {
        return nullptr;
    }
    ClearMarks(*welded);
    std::unique_ptr<Object3D> merged = MergeCoplanarFaces(*welded, 1, keepsBorder);
    return merged != nullptr && !merged->faces.empty() ? std::move(merged) : std::move(welded);
}

std::unique_ptr<Object3D> Epurate(const Object3D& copy, float scale) {
    constexpr float mapPart = 0.1f;
    const float distance = WeldDistance(copy), mapDistance = SMALL_EPSILON * mapPart;
    const auto welded = MergeCloseVertices(copy, distance * scale, mapDistance, true);
    const auto cleaned = welded != nullptr ? CleanFaces(*welded) : nullptr;
    return cleaned != nullptr ? MergeCloseVertices(*cleaned, distance, mapDistance, true) : nullptr;
}

std::unique_ptr<Object3D> DropBadFaces(const Object3D& copy, bool thorough) {
    constexpr float tinyPart = 0.05f, narrowestPart = 1e-4f;
    const auto welded = MergeCloseVertices(copy, WeldDistance(copy), SMALL_EPSILON, true);
    std::unique_ptr<Object3D> cleaned = welded != nullptr ? WeldAndCleanFaces(*welded) : nullptr;
    if (cleaned == nullptr || cleaned->faces.empty()) {
        return nullptr;
    }
    ClearMarks(*cleaned);
    const float smallest =
        thorough ? std::min(COARSE_EPSILON, MeanEdgeLength(*cleaned) * tinyPart) : 0;
    const auto isTooSmall = [=](const std::array<Vec3, 3>& corners) {
        const auto& [p0, p1, p2] = corners;
        const float longest =
            std::max({Vec3Length(p1 - p0), Vec3Length(p2 - p1), Vec3Length(p0 - p2)});
        return longest < smallest || FaceWidth(corners, longest) <= narrowestPart * longest;
    };
    // What is folded now may unfold in a key.
    const std::vector<bool> isFolded = cleaned->keys.empty()
                                           ? FindFoldedFaces(*cleaned)
                                           : std::vector<bool>(cleaned->faces.size());
    bool foundAny = false;
    for (int i = 0; i < FaceCount(*cleaned); i++) {
        ObjectFace& face = cleaned->faces[i];
        bool isBad = isTooSmall(FaceCorners(*cleaned, face));
        for (const VertexKey& key : cleaned->keys) {
            isBad =
                isBad && isTooSmall({key.vertices[face.n0].position, key.vertices[face.n1].position,
                                     key.vertices[face.n2].position});
        }
        face.tag = isBad || isFolded[i] ? 1 : 0;
        foundAny |= face.tag != 0;
    }
    if (const auto sound = foundAny ? ExtractTaggedFaces(*cleaned, 0) : nullptr) {
        cleaned = WeldAndCleanFaces(*sound);
    }
    ClearMarks(*cleaned);
    return cleaned;
}

} // namespace

std::unique_ptr<Object3D> OptimizeObject(const Object3D& source, bool keepsBorder) {
    return CleanAtWorkingSize(source,
                              [=](const Object3D& copy) { return Optimize(copy, keepsBorder); });
}

std::unique_ptr<Object3D> CleanFacesAtScale(const Object3D& source, float scale) {
    auto result = CleanAtWorkingSize(
        source, [scale](const Object3D& copy) { return Epurate(copy, std::max(scale, 0.0f)); });
    if (result != nullptr) {
        RecomputeObjectBounds(*result);
    }
    return result;
}

std::unique_ptr<Object3D> RemoveBadFaces(const Object3D& source, bool thorough) {
    return CleanAtWorkingSize(
        source, [thorough](const Object3D& copy) { return DropBadFaces(copy, thorough); });
}

std::unique_ptr<Object3D> CleanBuggyFaces(const Object3D& source) {
    assert(IsSoundMesh(source));
    const std::unique_ptr<Object3D> copy = DuplicateObject3D(source);
    std::unordered_set<uint64_t> edges;
    for (ObjectFace& face : copy->faces) {
        const std::array<uint64_t, 3> own = {EdgeKey(face.n0, face.n1), EdgeKey(face.n1, face.n2),
                                             EdgeKey(face.n2, face.n0)};
        const bool repeats =
            std::ranges::any_of(own, [&](uint64_t edge) { return edges.contains(edge); });
        face.tag = repeats ? 0 : 1;
        if (!repeats) {
            edges.insert(own.begin(), own.end());
        }
    }
    std::unique_ptr<Object3D> result = ExtractTaggedFaces(*copy, 1);
    if (result != nullptr) {
        ClearMarks(*result);
    }
    return result;
}

namespace {

bool SharesCorner(const std::array<Vec3, 3>& corners, const Vec3& point) {
    return std::ranges::any_of(corners, [&](const Vec3& corner) {
        return Vec3LengthSquared(corner - point) < TINY_EPSILON * TINY_EPSILON;
    });
}

bool EdgeCrossesFace(const Object3D& object, const Vec3& a, const Vec3& b, const ObjectFace& face) {
    const std::array<Vec3, 3> corners = FaceCalcCorners(object, face);
    return !SharesCorner(corners, a) && !SharesCorner(corners, b) &&
           LineHitsFace(object, a, b, face).has_value();
}

bool FacesCross(const Object3D& object, const ObjectFace& one, const ObjectFace& two) {
    for (const auto& [edges, face] : {std::pair(&one, &two), {&two, &one}}) {
        const std::array<Vec3, 3> corners = FaceCalcCorners(object, *edges);
        for (int edge = 0; edge < 3; edge++) {
            if (EdgeCrossesFace(object, corners[edge], corners[(edge + 1) % 3], *face)) {
                return true;
            }
        }
    }
    return false;
}

bool HasOpenEdge(const ObjectFace& face) {
    return std::ranges::any_of(face.neighbour, [](int other) { return other < 0; });
}

// The sum of its normal and its neighbours'.
Vec3 FaceNeighbourhoodNormal(const Object3D& object, const ObjectFace& face) {
    Vec3 sum = face.normal;
    for (const int other : face.neighbour) {
        sum += other >= 0 ? object.faces[other].normal : Vec3();
    }
    return sum;
}

// Of two that lie back to back, the one that agrees less with what is around it.
void DropBackToBack(Object3D& object) {
    constexpr float backToBack = -0.999f;
    for (int i = 0; i < FaceCount(object); i++) {
        ObjectFace& face = object.faces[i];
        for (const int other : face.neighbour) {
            if (face.tag == 0 || other < 0 || object.faces[other].tag == 0 ||
                Vec3Dot(face.normal, object.faces[other].normal) >= backToBack) {
                continue;
            }
            const bool agrees = Vec3Dot(FaceNeighbourhoodNormal(object, face), face.normal) >= 0;
            (agrees ? object.faces[other] : face).tag = 0;
        }
    }
}

// Whether they stand on a common corner and look in opposite directions.
bool IsFinOn(const Object3D& object, const ObjectFace& face, const ObjectFace& other) {
    const std::array<Vec3, 3> corners = FaceCalcCorners(object, other);
    return Vec3Dot(face.normal, other.normal) < 0 &&
           std::ranges::any_of(FaceCalcCorners(object, face),
                               [&](const Vec3& corner) { return SharesCorner(corners, corner); });
}

// Only faces with open edges go.
void DropCrossing(Object3D& object) {
    const FaceTree tree = BuildFaceTree(object);
    for (int i = 0; i < FaceCount(object); i++) {
        ObjectFace& face = object.faces[i];
        if (!HasOpenEdge(face) || Vec3LengthSquared(face.normal) == 0) {
            continue;
        }
        const ProbeBox box = BoxOfFace(FaceCalcCorners(object, face));
        for (const int other : FindFacesInBox(tree, box)) {
            ObjectFace& second = object.faces[other];
            const bool isOpen = HasOpenEdge(second);
            if ((isOpen ? other > i : IsFinOn(object, face, second)) &&
                Vec3LengthSquared(second.normal) > 0 &&
                std::ranges::find(face.neighbour, other) == face.neighbour.end() &&
                FacesCross(object, face, second)) {
                face.tag = 0;
                second.tag = isOpen ? 0 : second.tag;
            }
        }
    }
}

} // namespace

bool RemoveDoubleFaceArtefacts(Object3D& object) {
    const std::unique_ptr<Object3D> copy = DuplicateObject3D(object);
    copy->x = copy->y = copy->z = copy->rx = copy->ry = copy->rz = 0;
    ComputeVertexNormals(*copy);
    TransformObjectVertices(*copy);
    BuildFaceNeighboursWelded(*copy);
    for (ObjectFace& face : copy->faces) {
        face.tag = Vec3LengthSquared(face.normal) > 0 ? 1 : 0;
    }
    DropBackToBack(*copy);
    DropCrossing(*copy);
    const std::unique_ptr<Object3D> kept = ExtractTaggedFaces(*copy, 1);
    if (kept == nullptr || FaceCount(*kept) == FaceCount(object)) {
        return false;
    }
    TakeGeometry(object, std::move(*kept));
    ComputeNormalsKeepingSeams(object);
    return true;
}
