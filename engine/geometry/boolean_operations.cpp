#include "engine/geometry/boolean_operations.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

#include "engine/geometry/box_tree.h"
#include "engine/geometry/face_cutting.h"
#include "engine/geometry/face_pieces.h"
#include "engine/geometry/real3.h"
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

// The plane that holds all faces of a surface, if there is one.
struct FlatPlane {
    Real3 normal, origin;

    double DistanceTo(const Real3& point) const { return Dot(point - origin, normal); }
};
std::optional<FlatPlane> FindPlane(const Surface& surface) {
    std::optional<FlatPlane> plane;
    for (const FaceVertices& face : surface.faces) {
        if (IsFlatFace(face)) {
            continue;
        }
        const Real3 a(surface.positions[face[0]]), b(surface.positions[face[1]]),
            c(surface.positions[face[2]]);
        const Real3 normal = Unit(Cross(b - a, c - a));
        if (!plane) {
            plane = {normal, a};
        } else if (Dot(normal, plane->normal) < 1 - TINY_EPSILON ||
                   std::fabs(plane->DistanceTo(a)) > TINY_EPSILON) {
            return {};
        }
    }
    return plane;
}

// How a surface moves to tell what touches from what crosses.
CrossingRules RulesFor(const Surface& surface, const Surface& cutter, MovedSurface moved,
                       int direction, float scale) {
    const double rounding = std::max(RoundingTolerance(surface), RoundingTolerance(cutter));
    return {.moved = moved,
            .direction = direction,
            .distance = std::max(std::fabs(double{scale}) * TINY_EPSILON, rounding),
            .tolerance = std::max<double>(TINY_EPSILON, rounding)};
}

// Whether to keep what lies behind the cutter's own normals.
bool KeepsBehind(int mode, float orientation) {
    return (mode == 1) == (orientation >= 0);
}

// ---- Open cutters

PositionBox ScaledBox(const std::array<Vec3, 3>& corners, float factor) {
    const PositionBox box = FindPositionBox(corners);
    const Vec3 middle = (box.min + box.max) * 0.5f;
    return {middle + (box.min - middle) * factor, middle + (box.max - middle) * factor};
}

std::array<Vec3, 3> CornersOf(const Surface& surface, const FaceVertices& face) {
    return {surface.positions[face[0]], surface.positions[face[2]], surface.positions[face[1]]};
}

constexpr int touchedTag = 0;
constexpr int untouchedTag = -1;

// The tags of faces that may meet the other surface.
struct TouchTags {
    std::vector<int> ofObject, ofCutter;
    bool anyTouch = false;
};

TouchTags FindTouchingFaces(const Surface& object, const Surface& cutter, bool exact) {
    constexpr float roughFactor = 2;
    constexpr float exactFactor = 1.01f; // FaceEdgesPierceFace lengthens the edges
    const float factor = exact ? exactFactor : roughFactor;
    TouchTags tags = {std::vector<int>(object.faces.size(), untouchedTag),
                      std::vector<int>(cutter.faces.size(), untouchedTag)};
    std::vector<PositionBox> cutterBoxes;
    for (const FaceVertices& face : cutter.faces) {
        cutterBoxes.push_back(ScaledBox(CornersOf(cutter, face), factor));
    }
    const BoxTree tree = BuildBoxTree(cutterBoxes);
    for (size_t i = 0; i < object.faces.size(); i++) {
        const std::array<Vec3, 3> corners = CornersOf(object, object.faces[i]);
        ForEachFaceInBounds(tree, ScaledBox(corners, factor), [&](int cutterFace) {
            const std::array<Vec3, 3> cutterCorners = CornersOf(cutter, cutter.faces[cutterFace]);
            if (!exact || FaceEdgesPierceFace(corners, cutterCorners) ||
                FaceEdgesPierceFace(cutterCorners, corners)) {
                tags.ofObject[i] = tags.ofCutter[cutterFace] = touchedTag;
                tags.anyTouch = true;
            }
        });
    }
    return tags;
}

// If the cutter is flat, a closed surface instead that has it in one of its sides, and all that
// lies behind its plane within.
std::optional<Surface> MakeHalfSpace(const Surface& cutter, const Surface& object) {
    const std::optional<FlatPlane> plane = FindPlane(cutter);
    if (!plane) {
        return {};
    }

    // A triangle in the plane around the object, and a point far behind it.
    const auto [low, high] = FindPositionBox(object.positions);
    const Real3 middle(low * 0.5f + high * 0.5f);
    const double radius = Length(Real3(high) - Real3(low)) / 2;
    const double height = plane->DistanceTo(middle);
    const double size = 4 * (radius + std::fabs(height));
    const Real3& normal = plane->normal;
    const Real3 centre = middle - normal * height;
    Vec3 axis;
    Vec3PerpendicularBasis(axis, Narrow(normal), 0);
    const Real3 up = Unit(Cross(normal, Real3(axis)));
    const Real3 across = Cross(up, normal);
    Surface halfSpace;
    for (const auto& [x, y] : {std::pair(1.0, 0.0), {-0.5, 0.8660254}, {-0.5, -0.8660254}}) {
        halfSpace.positions.push_back(Narrow(centre + across * (x * size) + up * (y * size)));
    }
    halfSpace.positions.push_back(Narrow(centre - normal * (2 * size)));
    halfSpace.places = {0, 1, 2, 3};
    halfSpace.faces = {{0, 1, 2}, {0, 3, 1}, {1, 3, 2}, {2, 3, 0}};
    halfSpace.isClosed = true;
    return halfSpace;
}

// The closed surface that cuts.
struct ClosedCutter {
    std::optional<Surface> surface; // none: the cutter is open and not flat
    bool isHalfSpace = false;       // the cutter is flat
    bool missesObject = false;      // a flat cutter that lies somewhere else
};

ClosedCutter FindClosedCutter(Surface cutter, const Surface& object) {
    if (cutter.isClosed && !cutter.faces.empty()) {
        return {std::move(cutter)};
    }
    std::optional<Surface> halfSpace = MakeHalfSpace(cutter, object);
    const bool isFlat = halfSpace.has_value();
    return {std::move(halfSpace), isFlat,
            isFlat && !FindTouchingFaces(object, cutter, true).anyTouch};
}

// The cutter alone moves, so that each part of the object lies on one side of it.
CrossingRules SplitRules(const Surface& surface, const ClosedCutter& cutter, float orientation,
                         float scale) {
    // A plane moves at least far enough to leave the row of edges that may lie in it: the cap that
    // closes a cut then has the same corners.
    const float least = cutter.isHalfSpace ? 1 : 0;
    return RulesFor(surface, *cutter.surface, MovedSurface::Cutter,
                    (scale >= 0) == (orientation >= 0) ? 1 : -1, std::max(std::fabs(scale), least));
}

CrossingRules MergeRules(const Surface& surface, const ClosedCutter& cutter, int mode,
                         float orientation, float scale) {
    if (cutter.isHalfSpace) {
        return SplitRules(surface, cutter, orientation, scale);
    }
    if (FindPlane(surface)) {
        return RulesFor(surface, *cutter.surface, MovedSurface::Surface,
                        (scale < 0) == (orientation >= 0) ? 1 : -1, 1);
    }
    // What keeps the faces that both share grows where two objects are joined, and shrinks where
    // only their common part is kept. So what touches back to back meets, or stays apart.
    const bool keepsShared = (mode == 1) == (scale >= 0);
    return RulesFor(surface, *cutter.surface,
                    keepsShared ? MovedSurface::Surface : MovedSurface::Cutter,
                    KeepsBehind(mode, orientation) ? -1 : 1, scale);
}

BooleanOutcome OutcomeOf(const SurfaceCrossing& crossing) {
    return crossing.seams.empty() ? BooleanOutcome::Apart : BooleanOutcome::Cut;
}

// Nothing lies behind an open surface that is somewhere else.
BooleanPiece MakeApartFromOpen(const Object3D& object, int mode) {
    return {BooleanOutcome::Apart, mode == 1 ? nullptr : DuplicateObject3D(object)};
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

std::unique_ptr<Object3D> PrepareCopy(const Object3D& object, const std::vector<int>& tags) {
    auto copy = DuplicateObject3D(object);
    ComputeVertexNormals(*copy);
    TransformObjectVertices(*copy);
    for (size_t i = 0; i < copy->faces.size(); i++) {
        copy->faces[i].tag = tags[i];
    }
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
    const auto planes = WeldAndCleanFaces(cutter);
    const TouchTags tags = FindTouchingFaces(MakeSurface(object), MakeSurface(*planes), exact);
    if (!tags.anyTouch) {
        return MakeApartFromOpen(object, mode);
    }
    BuildFaceNeighboursWelded(*planes);
    const auto copy = PrepareCopy(object, tags.ofObject);
    const auto cutterCopy = PrepareCopy(*planes, tags.ofCutter);
    if (!exact) {
        CloseGaps(*cutterCopy);
    }
    tree.groupFaces = true;
    BuildFacePartitionTree(tree, *cutterCopy, orientation, tree.buildScale);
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
    const TouchTags tags = FindTouchingFaces(MakeSurface(object), MakeSurface(cutter), true);
    if (!tags.anyTouch) {
        (mode == 1 ? second : first) = DuplicateObject3D(object);
        return BooleanOutcome::Apart;
    }
    const auto copy = PrepareCopy(object, tags.ofObject);
    const auto planes = PrepareCopy(cutter, tags.ofCutter);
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
    const Surface surface = MakeSurface(object);
    const ClosedCutter closed = FindClosedCutter(MakeSurface(source), surface);
    if (closed.missesObject) {
        return MakeApartFromOpen(object, mode);
    }
    if (!closed.surface) {
        return MergeByPlanes(tree, object, source, mode, orientation, scale, exact, control);
    }

    const bool keepsBehind = KeepsBehind(mode, orientation);
    const SurfaceCrossing crossing = FindCrossing(
        surface, *closed.surface, MergeRules(surface, closed, mode, orientation, scale), control);
    if (IsCancelled(control)) {
        return {BooleanOutcome::Cancelled, nullptr};
    }
    return {OutcomeOf(crossing), BuildPiece(object, surface, crossing, keepsBehind)};
}

BooleanOutcome SplitObjectByObject(FacePartitionTree& tree, const Object3D& object,
                                   const Object3D& cutter, int mode, float orientation, float scale,
                                   std::unique_ptr<Object3D>& first,
                                   std::unique_ptr<Object3D>& second, const JobControl* control) {
    first = nullptr;
    second = nullptr;
    const Object3D& source = SourceOf(cutter);
    const Surface surface = MakeSurface(object);
    const ClosedCutter closed = FindClosedCutter(MakeSurface(source), surface);
    if (closed.missesObject) {
        (mode == 1 ? second : first) = DuplicateObject3D(object);
        return BooleanOutcome::Apart;
    }
    if (!closed.surface) {
        return SplitByPlanes(tree, object, source, mode, orientation, scale, first, second,
                             control);
    }

    const SurfaceCrossing crossing = FindCrossing(
        surface, *closed.surface, SplitRules(surface, closed, orientation, scale), control);
    if (IsCancelled(control)) {
        return BooleanOutcome::Cancelled;
    }
    const bool firstIsBehind = KeepsBehind(mode, orientation);
    first = BuildPiece(object, surface, crossing, firstIsBehind);
    second = BuildPiece(object, surface, crossing, !firstIsBehind);
    return OutcomeOf(crossing);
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
        const SurfaceCrossing crossing = FindCrossing(
            surface, volumeSurface,
            RulesFor(surface, volumeSurface, MovedSurface::Cutter, orientation >= 0 ? -1 : 1, -1));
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
