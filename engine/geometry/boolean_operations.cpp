#include "engine/geometry/boolean_operations.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "engine/geometry/box_tree.h"
#include "engine/geometry/face_cutting.h"
#include "engine/geometry/face_pieces.h"
#include "engine/geometry/surface_crossing.h"
#include "engine/geometry/surface_pieces.h"
#include "engine/mesh/face_cleaning.h"
#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/transforms.h"

namespace {

bool IsCancelled(const JobControl* control) {
    return control != nullptr && control->cancelled;
}

const Object3D& SourceOf(const Object3D& cutter) {
    return cutter.booleanSource ? *cutter.booleanSource : cutter;
}

double TouchTolerance(const Surface& a, const Surface& b, float scale) {
    return std::max(
        {std::fabs(double{scale}) * TINY_EPSILON, RoundingTolerance(a), RoundingTolerance(b)});
}

// Whether to keep what lies behind the cutter's own normals.
bool KeepsBehind(int mode, float orientation) {
    return (mode == 1) == (orientation >= 0);
}

// ---- Open cutters: by the planes of their faces

constexpr int touchedTag = 0;
constexpr int untouchedTag = -1;

PositionBox ScaledBox(const std::array<Vec3, 3>& corners, float factor) {
    const PositionBox box = FindPositionBox(corners);
    const Vec3 middle = (box.min + box.max) * 0.5f;
    return {middle + (box.min - middle) * factor, middle + (box.max - middle) * factor};
}

// Gives both objects' faces the tag 0 where they may meet, else -1. Returns whether any do.
bool TagTouchingFaces(Object3D& object, Object3D& cutter, bool exact) {
    constexpr float roughFactor = 2;
    constexpr float exactFactor = 1.01f; // FaceEdgesPierceFace lengthens the edges
    const float factor = exact ? exactFactor : roughFactor;
    std::vector<PositionBox> cutterBoxes;
    for (ObjectFace& face : cutter.faces) {
        face.tag = untouchedTag;
        cutterBoxes.push_back(ScaledBox(FaceCalcCorners(cutter, face), factor));
    }
    const BoxTree tree = BuildBoxTree(cutterBoxes);
    bool anyTouch = false;
    for (ObjectFace& face : object.faces) {
        face.tag = untouchedTag;
        const std::array<Vec3, 3> corners = FaceCalcCorners(object, face);
        ForEachFaceInBounds(tree, ScaledBox(corners, factor), [&](int number) {
            ObjectFace& cutterFace = cutter.faces[number];
            const std::array<Vec3, 3> cutterCorners = FaceCalcCorners(cutter, cutterFace);
            if (!exact || FaceEdgesPierceFace(corners, cutterCorners) ||
                FaceEdgesPierceFace(cutterCorners, corners)) {
                face.tag = cutterFace.tag = touchedTag;
                anyTouch = true;
            }
        });
    }
    return anyTouch;
}

// Takes in untouched faces that lie between at least two touched ones.
void CloseGaps(Object3D& cutter) {
    std::vector<int> gaps;
    for (int i = 0; i < FaceCount(cutter); i++) {
        const auto isTouched = [&](int neighbour) {
            return neighbour >= 0 && cutter.faces[neighbour].tag == touchedTag;
        };
        const std::array<int, 3>& neighbour = cutter.faces[i].neighbour;
        if (cutter.faces[i].tag != touchedTag &&
            std::count_if(neighbour.begin(), neighbour.end(), isTouched) >= 2) {
            gaps.push_back(i);
        }
    }
    for (const int i : gaps) {
        cutter.faces[i].tag = touchedTag;
    }
}

// Cuts the touched faces by the tree and appends the others.
void CutTouchedFaces(FacePartitionTree& tree, const Object3D& object, float scale,
                     const JobControl* control) {
    LoadCutFaces(tree, object, [](const ObjectFace& face) { return face.tag == touchedTag; });
    if (tree.sliceFaces) {
        CollectPartitionPlanes(tree);
        SliceFacesByPlanes(tree, 0, scale, control);
        tree.planes.clear();
    } else {
        CutFacesByTree(tree, scale, control);
    }
    for (int i = 0; i < FaceCount(object); i++) {
        const ObjectFace& face = object.faces[i];
        if (face.tag != touchedTag) {
            tree.cutFaces.push_back({.vertices = {face.n0, face.n1, face.n2}, .source = i});
        }
    }
}

// Makes an object of the cut faces that the test takes. Null: there are none.
template <typename Test>
std::unique_ptr<Object3D> TakeCutFaces(const FacePartitionTree& tree, const Object3D& object,
                                       Test takes) {
    auto result = std::make_unique<Object3D>();
    CopyObjectHeader(*result, object);
    result->booleanValue = object.booleanValue;
    std::vector<int> newNumbers(tree.cutVertices.size(), -1);
    std::vector<int> used;
    for (const CutFace& cut : tree.cutFaces) {
        if (!takes(cut)) {
            continue;
        }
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
    if (used.empty()) {
        return nullptr;
    }

    for (const int number : used) {
        const CutVertex& cut = tree.cutVertices[number];
        ObjectVertex& vertex = result->vertices.emplace_back();
        SetPosition(vertex, cut.position);
        vertex.calcPosition = cut.calcPosition;
        vertex.u = cut.map.x;
        vertex.v = cut.map.y;
        vertex.weights = object.vertices[cut.source].weights;
        vertex.bones = object.vertices[cut.source].bones;
    }
    for (const VertexKey& key : object.keys) {
        std::vector<Vec3> positions;
        for (const CutVertex& cut : tree.cutVertices) {
            positions.push_back(cut.from < 0
                                    ? key.vertices[cut.source].position
                                    : positions[cut.from] +
                                          (positions[cut.to] - positions[cut.from]) * cut.along);
        }
        VertexKey& newKey = result->keys.emplace_back();
        newKey.name = key.name;
        for (const int number : used) {
            newKey.vertices.push_back({positions[number], {}});
        }
    }
    ComputeVertexNormals(*result);
    return result;
}

std::unique_ptr<Object3D> PrepareCopy(const Object3D& object) {
    auto copy = DuplicateObject3D(object);
    ComputeVertexNormals(*copy);
    TransformObjectVertices(*copy);
    return copy;
}

// Empties the tree and the face set at the end of an operation.
class TreeUse {
public:
    explicit TreeUse(FacePartitionTree& tree) : tree(tree) {}
    ~TreeUse() {
        ClearFacePartitionTree(tree);
        tree.cutVertices = {};
        tree.cutFaces = {};
    }
    TreeUse(const TreeUse&) = delete;
    TreeUse& operator=(const TreeUse&) = delete;

private:
    FacePartitionTree& tree;
};

BooleanPiece MergeByPlanes(FacePartitionTree& tree, const Object3D& object, const Object3D& cutter,
                           int mode, float orientation, float scale, bool exact,
                           const JobControl* control) {
    const TreeUse use(tree);
    const auto copy = PrepareCopy(object);
    const auto planes = PrepareCopy(*WeldAndCleanFaces(cutter));
    BuildFaceNeighboursWelded(*planes);
    if (!TagTouchingFaces(*copy, *planes, exact)) {
        // Nothing lies behind a surface without an inside that is somewhere else.
        return {BooleanOutcome::Apart, mode == 1 ? nullptr : DuplicateObject3D(object)};
    }
    if (!exact) {
        CloseGaps(*planes);
    }
    tree.groupFaces = true;
    BuildFacePartitionTree(tree, *planes, orientation, tree.buildScale);
    CutTouchedFaces(tree, *copy, scale, control);
    if (IsCancelled(control)) {
        return {BooleanOutcome::Cancelled, nullptr};
    }
    return {BooleanOutcome::Cut, TakeCutFaces(tree, *copy, [&](const CutFace& face) {
                return IsFaceCentroidInside(tree, CutFaceCorners(tree, face), scale) == (mode == 1);
            })};
}

BooleanOutcome SplitByPlanes(FacePartitionTree& tree, const Object3D& object,
                             const Object3D& cutter, int mode, float orientation, float scale,
                             std::unique_ptr<Object3D>& first, std::unique_ptr<Object3D>& second,
                             const JobControl* control) {
    const TreeUse use(tree);
    const auto copy = PrepareCopy(object);
    const auto planes = PrepareCopy(cutter);
    if (!TagTouchingFaces(*copy, *planes, true)) {
        (mode == 1 ? second : first) = DuplicateObject3D(object);
        return BooleanOutcome::Apart;
    }
    BuildFacePartitionTree(tree, *planes, orientation, tree.buildScale);
    CutTouchedFaces(tree, *copy, scale, control);

    // All of the cutter's faces tell the sides.
    for (ObjectFace& face : planes->faces) {
        face.tag = 0;
    }
    BuildFacePartitionTree(tree, *planes, orientation, tree.buildScale);
    if (IsCancelled(control)) {
        return BooleanOutcome::Cancelled;
    }
    const auto isFirst = [&](const CutFace& face) {
        return IsFaceCentroidInside(tree, CutFaceCorners(tree, face), scale) == (mode == 1);
    };
    first = TakeCutFaces(tree, *copy, isFirst);
    second = TakeCutFaces(tree, *copy, [&](const CutFace& face) { return !isFirst(face); });
    return BooleanOutcome::Cut;
}

} // namespace

BooleanPiece BooleanMergeObjects(FacePartitionTree& tree, const Object3D& object,
                                 const Object3D& cutter, int mode, float orientation, float scale,
                                 bool exact, const JobControl* control) {
    const Object3D& source = SourceOf(cutter);
    const Surface cutterSurface = MakeSurface(source);
    if (!cutterSurface.isClosed || source.faces.empty()) {
        return MergeByPlanes(tree, object, source, mode, orientation, scale, exact, control);
    }

    // What keeps the faces that both share grows where two objects are joined, and shrinks where
    // only their common part is kept. So what touches back to back meets, or stays apart.
    const bool keepsBehind = KeepsBehind(mode, orientation);
    const bool keepsShared = (mode == 1) == (scale > 0);
    const Surface surface = MakeSurface(object);
    const CrossingRules rules = {.moved = scale == 0    ? MovedSurface::None
                                          : keepsShared ? MovedSurface::Surface
                                                        : MovedSurface::Cutter,
                                 .direction = keepsBehind ? -1 : 1,
                                 .tolerance = TouchTolerance(surface, cutterSurface, scale)};
    const SurfaceCrossing crossing = FindCrossing(surface, cutterSurface, rules, control);
    if (IsCancelled(control)) {
        return {BooleanOutcome::Cancelled, nullptr};
    }
    return {crossing.seams.empty() ? BooleanOutcome::Apart : BooleanOutcome::Cut,
            BuildPiece(object, surface, crossing, keepsBehind)};
}

BooleanOutcome SplitObjectByObject(FacePartitionTree& tree, const Object3D& object,
                                   const Object3D& cutter, int mode, float orientation, float scale,
                                   std::unique_ptr<Object3D>& first,
                                   std::unique_ptr<Object3D>& second, const JobControl* control) {
    first = nullptr;
    second = nullptr;
    const Object3D& source = SourceOf(cutter);
    const Surface cutterSurface = MakeSurface(source);
    if (!cutterSurface.isClosed || source.faces.empty()) {
        return SplitByPlanes(tree, object, source, mode, orientation, scale, first, second,
                             control);
    }
    const Surface surface = MakeSurface(object);
    const CrossingRules rules = {.moved = scale == 0 ? MovedSurface::None : MovedSurface::Cutter,
                                 .direction = (scale > 0) == (orientation >= 0) ? 1 : -1,
                                 .tolerance = TouchTolerance(surface, cutterSurface, scale)};
    const SurfaceCrossing crossing = FindCrossing(surface, cutterSurface, rules, control);
    if (IsCancelled(control)) {
        return BooleanOutcome::Cancelled;
    }
    const bool firstIsBehind = KeepsBehind(mode, orientation);
    first = BuildPiece(object, surface, crossing, firstIsBehind);
    second = BuildPiece(object, surface, crossing, !firstIsBehind);
    return crossing.seams.empty() ? BooleanOutcome::Apart : BooleanOutcome::Cut;
}

void MarkFacesOutsideVolume(FacePartitionTree& tree, Object3D& object, const Object3D& volume,
                            float orientation) {
    TransformObjectVertices(object);
    const auto mark = [&](auto isInside) {
        for (ObjectFace& face : object.faces) {
            face.tag = isInside(face.n0) || isInside(face.n1) || isInside(face.n2) ? 0 : -1;
        }
    };
    const Surface volumeSurface = MakeSurface(volume);
    if (volumeSurface.isClosed && !volume.faces.empty()) {
        const Surface surface = MakeSurface(object);
        const CrossingRules rules = {.moved = MovedSurface::Cutter,
                                     .direction = orientation >= 0 ? -1 : 1,
                                     .tolerance = TouchTolerance(surface, volumeSurface, 1)};
        const SurfaceCrossing crossing = FindCrossing(surface, volumeSurface, rules);
        mark([&](int vertex) {
            return (crossing.behind[surface.places[vertex]] > 0) == (orientation >= 0);
        });
        return;
    }
    const TreeUse use(tree);
    const auto planes = WeldAndCleanFaces(volume);
    BuildFacePartitionTree(tree, *planes, orientation, tree.buildScale);
    mark([&](int vertex) {
        return IsPointInsidePartition(tree, object.vertices[vertex].calcPosition);
    });
}

bool FaceEdgesPierceFace(const std::array<Vec3, 3>& face, const std::array<Vec3, 3>& pierced) {
    Vec3 normal = Cross(pierced[2] - pierced[0], pierced[1] - pierced[0]);
    Vec3Normalize(normal);
    const auto isWithin = [&](const Vec3& point) {
        for (int edge = 0; edge < 3; edge++) {
            const Vec3& a = pierced[edge];
            Vec3 side = Cross(point - a, pierced[(edge + 1) % 3] - a);
            Vec3Normalize(side);
            if (!(Vec3Dot(normal, side) > -SMALL_EPSILON)) {
                return false;
            }
        }
        return true;
    };
    for (int edge = 0; edge < 3; edge++) {
        const Vec3 &start = face[edge], &end = face[(edge + 1) % 3];
        const float before = Vec3Dot(start - pierced[0], normal);
        const float after = Vec3Dot(end - pierced[0], normal);
        const float along = before / (before - after);
        if (along > -SMALL_EPSILON && along < 1 + SMALL_EPSILON &&
            isWithin(start + (end - start) * along)) {
            return true;
        }
    }
    return false;
}

bool FaceBoxesOverlapScaled(const std::array<Vec3, 3>& a, const std::array<Vec3, 3>& b,
                            float factor) {
    const PositionBox boxA = ScaledBox(a, factor), boxB = ScaledBox(b, factor);
    return BoxesOverlap(boxA.min, boxA.max, boxB.min, boxB.max);
}
