#include "engine/geometry/open_cutters.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <utility>

#include "engine/geometry/face_cutting.h"
#include "engine/geometry/sheet_sides.h"
#include "engine/geometry/touching_faces.h"
#include "engine/mesh/face_cleaning.h"
#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/transforms.h"

namespace {

struct CommonPlane {
    Real3 normal, origin;

    double DistanceTo(const Real3& point) const { return Dot(point - origin, normal); }
};

std::optional<CommonPlane> FindCommonPlane(const Surface& surface) {
    std::optional<CommonPlane> plane;
    for (const FaceVertices& face : surface.faces) {
        if (IsCollapsed(face)) {
            continue;
        }
        const Real3 a(surface.positions[face[0]]);
        const Real3 normal = NormalOf(surface, face);
        if (!plane) {
            plane = {normal, a};
        } else if (Dot(normal, plane->normal) < 1 - TINY_EPSILON ||
                   std::fabs(plane->DistanceTo(a)) > TINY_EPSILON) {
            return {};
        }
    }
    return plane;
}

// Takes in untouched faces that lie between at least two touched ones.
void CloseTouchGaps(Object3D& cutter) {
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

// A copy with true normals and calculated positions. Behind the tags of its faces may follow those
// of slivers that close cracks.
std::unique_ptr<Object3D> PrepareCopy(const Object3D& object, const std::vector<int>& tags) {
    assert(tags.size() >= object.faces.size());
    auto copy = DuplicateObject3D(object);
    copy->booleanValue = object.booleanValue;
    ComputeVertexNormals(*copy);
    TransformObjectVertices(*copy);
    for (size_t i = 0; i < copy->faces.size(); i++) {
        copy->faces[i].tag = tags[i];
    }
    return copy;
}

// Cuts the touched faces by the tree and appends the others. False: they become too many.
[[nodiscard]] bool CutTouchedFaces(FacePartitionTree& tree, const Object3D& object,
                                   const BooleanRequest& request) {
    LoadCutFaces(tree, object, [](const ObjectFace& face) { return face.tag == touchedTag; });
    if (tree.sliceFaces) {
        CollectPartitionPlanes(tree, request.control);
        const bool isSliced = SliceFacesByPlanes(tree, 0, request.scale, request.control);
        tree.planes.clear();
        if (!isSliced) {
            return false;
        }
    } else {
        CutFacesByTree(tree, request.scale, request.control);
    }
    for (int i = 0; i < FaceCount(object); i++) {
        const ObjectFace& face = object.faces[i];
        if (face.tag != touchedTag) {
            tree.cutFaces.push_back({.vertices = {face.n0, face.n1, face.n2}, .source = i});
        }
    }
    return true;
}

// Whether each of the cut faces lies behind the cutter, by its middle.
std::vector<char> FindFacesBehind(const FacePartitionTree& tree, const Surface& cutter,
                                  const BooleanRequest& request) {
    constexpr int grain = 512;
    const SheetSides sides(cutter);
    std::vector<char> isBehind(tree.cutFaces.size());
    ParallelFor(static_cast<int>(isBehind.size()), grain, [&](int begin, int end) {
        for (int i = begin; i < end && !IsCancelled(request.control); i++) {
            const auto [a, b, c] = CutFaceCorners(tree, tree.cutFaces[i]);
            const double distance = sides.DistanceInFront((a + b + c) * (1 / 3.0f));
            isBehind[i] = request.orientation * distance <= request.scale * TINY_EPSILON;
        }
    });
    return isBehind;
}

// Null: none of the cut faces lies there.
std::unique_ptr<Object3D> TakeCutFaces(const FacePartitionTree& tree, const Object3D& object,
                                       const std::vector<char>& isBehind, bool behind) {
    std::vector<int> numbers;
    for (size_t i = 0; i < isBehind.size(); i++) {
        if ((isBehind[i] != 0) == behind) {
            numbers.push_back(static_cast<int>(i));
        }
    }
    return BuildCutObject(tree, object, numbers);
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

} // namespace

bool IsFlat(const Surface& surface) {
    return FindCommonPlane(surface).has_value();
}

std::optional<Surface> MakeHalfSpace(const Surface& flat, const Surface& object) {
    const std::optional<CommonPlane> plane = FindCommonPlane(flat);
    if (!plane) {
        return {};
    }

    // A triangle in the plane around the object, and a point far behind it.
    const auto [low, high] = FindPositionBox(object.positions);
    const Real3 middle = (Real3(low) + Real3(high)) * 0.5;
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

BooleanOutcome CutByFacePlanes(FacePartitionTree& tree, const Object3D& object,
                               const Object3D& cutter, const BooleanRequest& request,
                               std::unique_ptr<Object3D>& first,
                               std::unique_ptr<Object3D>* second) {
    // For a single piece a simpler cutter with fewer planes will do.
    std::unique_ptr<Object3D> cleaned;
    if (second == nullptr) {
        cleaned = WeldAndCleanFaces(cutter);
        BuildFaceNeighboursWelded(*cleaned);
    }
    const Object3D& source = cleaned ? *cleaned : cutter;
    const Surface cutterSurface = MakeSurface(source);
    const TouchTags tags = FindTouchingFaces(MakeSurface(object), cutterSurface, request.exact);
    if (!tags.anyTouch) {
        return BooleanOutcome::Apart;
    }
    const auto copy = PrepareCopy(object, tags.first);
    const auto planes = PrepareCopy(source, tags.second);
    if (!request.exact) {
        CloseTouchGaps(*planes);
    }
    tree.groupFaces |= second == nullptr;
    const TreeUse use(tree);
    BuildFacePartitionTree(tree, *planes, request.orientation, tree.buildScale, request.control);
    ReportProgress(request.control, 0.3f);
    if (!CutTouchedFaces(tree, *copy, request)) {
        return BooleanOutcome::TooManyFaces;
    }
    ReportProgress(request.control, 0.6f);
    const std::vector<char> isBehind = FindFacesBehind(tree, cutterSurface, request);
    ReportProgress(request.control, 0.8f);
    if (IsCancelled(request.control)) {
        return BooleanOutcome::Cancelled;
    }
    first = TakeCutFaces(tree, *copy, isBehind, request.mode == 1);
    if (second != nullptr && !IsCancelled(request.control)) {
        *second = TakeCutFaces(tree, *copy, isBehind, request.mode != 1);
    }
    return IsCancelled(request.control) ? BooleanOutcome::Cancelled : BooleanOutcome::Cut;
}
