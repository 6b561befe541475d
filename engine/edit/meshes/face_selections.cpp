#include "engine/edit/meshes/face_selections.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "engine/edit/objects/object_motion.h"
#include "engine/geometry/depth_map.h"
#include "engine/image/slot_pictures.h"
#include "engine/math/axes.h"
#include "engine/mesh/bounding_tree.h"
#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/transforms.h"
#include "engine/mesh/weld.h"
#include "engine/modeller/mapping/chart_texels.h"
#include "engine/modeller/selecting/face_groups.h"
#include "engine/scene/scene_record.h"
#include "platform/jobs/jobs.h"

namespace {

using Mesh = std::unique_ptr<Object3D>;

// ---- Doubles. They work on a welded copy, in which surfaces that lie on each other share
// vertices.

struct DoublesSearch {
    Mesh welded; // its faces' index: their number in the object
    ObjectRef object;
    float side = 1; // -1: the object is stored inside out
};

using CornerTriple = std::array<int, 3>;

// The same for all three ways to begin with a corner.
CornerTriple FromSmallest(CornerTriple corners) {
    std::ranges::rotate(corners, std::ranges::min_element(corners));
    return corners;
}

// For each face the first one with the same corners the other way round; -1: none.
std::vector<int> FindReversedFaces(const Object3D& mesh) {
    std::map<CornerTriple, int> numbers;
    for (int i = 0; i < FaceCount(mesh); i++) {
        const ObjectFace& face = mesh.faces[i];
        numbers.try_emplace(FromSmallest({face.n0, face.n1, face.n2}), i);
    }
    std::vector<int> reversed;
    for (const ObjectFace& face : mesh.faces) {
        const auto found = numbers.find(FromSmallest({face.n0, face.n2, face.n1}));
        reversed.push_back(found != numbers.end() ? found->second : -1);
    }
    return reversed;
}

// Marks what isn't hidden from one direction, looking along y.
void MarkSeenFaces(Object3D& mesh, const Mat4& turn, float side, std::vector<float>& depths) {
    constexpr int size = 2048;
    constexpr float push = 0.001f; // parts surfaces that lie on each other
    Object3D turned;
    for (const ObjectVertex& vertex : mesh.vertices) {
        SetPosition(turned.vertices.emplace_back(), Transformed(Position(vertex), turn));
    }
    const ObjectBounds box = VertexBounds(turned);
    const Vec3 extent = box.max - box.min;
    if (!(extent.x > TINY_EPSILON && extent.z > TINY_EPSILON)) {
        return;
    }
    const auto rasterize = [&](const ObjectFace& face, DepthMode mode) {
        const Vec3 shift = Transformed(face.normal, turn) * (-push * side);
        std::array<Vec3, 3> cells;
        for (int corner = 0; corner < 3; corner++) {
            const Vec3 place = Position(turned.vertices[Corner(face, corner)]) + shift - box.min;
            cells[corner] = {place.x * (size - 1) / extent.x, place.z * (size - 1) / extent.z,
                             place.y};
        }
        return RasterizeTriangleDepth(cells[0], cells[1], cells[2], depths, size, mode, side);
    };
    depths.assign(size_t{size} * size, extent.y);
    for (const ObjectFace& face : mesh.faces) {
        rasterize(face, DepthMode::KeepSmaller);
    }
    // What covers no cell counts as seen, unless the view runs along it.
    constexpr float steepestSeen = 0.1f;
    for (ObjectFace& face : mesh.faces) {
        if (face.mark == 0 && std::abs(Transformed(face.normal, turn).y) > steepestSeen &&
            !rasterize(face, DepthMode::IsMostlyHidden)) {
            face.mark = 1;
        }
    }
}

// Each smooth group is selected as a whole, if most of it is.
void LetGroupsVote(Object3D& mesh) {
    constexpr float smoothCosine = 0.9f;
    BuildFaceNeighboursByNormal(mesh, smoothCosine);
    std::vector<int> votes(LabelFaceGroupsRecursive(mesh));
    for (const ObjectFace& face : mesh.faces) {
        votes[face.tag] += face.mark != 0 ? 1 : -1;
    }
    for (ObjectFace& face : mesh.faces) {
        face.mark = votes[face.tag] > 0 ? 1 : 0;
    }
}

// Of two selected faces back to back the one with fewer selected neighbours goes.
void DropOneOfPairs(Object3D& mesh) {
    BuildFaceNeighboursByNormal(mesh, 0);
    const std::vector<int> reversed = FindReversedFaces(mesh);
    const auto selectedNeighbours = [&](int face) {
        return std::ranges::count_if(mesh.faces[face].neighbour, [&](int next) {
            return next >= 0 && mesh.faces[next].mark != 0;
        });
    };
    for (int i = 0; i < FaceCount(mesh); i++) {
        const int other = reversed[i];
        if (other > i && mesh.faces[i].mark != 0 && mesh.faces[other].mark != 0) {
            const auto own = selectedNeighbours(i), others = selectedNeighbours(other);
            mesh.faces[own < others ? i : other].mark = own == others ? 1 : 0;
        }
    }
}

void FindDiscriminateDoubles(DoublesSearch& search, JobControl& control) {
    // From all sides, and from 72 degrees above to 72 below: upright is 0, where the view is along
    // y.
    constexpr int firstTilt = 18, lastTilt = 162, tiltStep = 18, wholeTurn = 360, headingStep = 60;
    Object3D& mesh = *search.welded;
    std::vector<float> depths;
    for (int tilt = firstTilt; tilt <= lastTilt; tilt += tiltStep) {
        for (int heading = 0; heading < wholeTurn && !control.cancelled; heading += headingStep) {
            const Vec3 degrees = {0, static_cast<float>(heading), static_cast<float>(tilt)};
            MarkSeenFaces(mesh, TurnMatrix(degrees), search.side, depths);
        }
    }
    LetGroupsVote(mesh);
    DropOneOfPairs(mesh);
}

// How large each group is when its faces move outwards: of two back to back, the inner one shrinks.
std::vector<float> InflatedGroupExtents(const Object3D& mesh, int groupCount, float offset) {
    std::vector<std::vector<Vec3>> corners(groupCount);
    std::vector<float> extents;
    for (const ObjectFace& face : mesh.faces) {
        for (const Vec3& corner : FaceCorners(mesh, face)) {
            corners[face.tag].push_back(corner + face.normal * offset);
        }
    }
    for (const std::vector<Vec3>& points : corners) {
        Vec3 low, high;
        for (int axis = 0; axis < 3 && !points.empty(); axis++) {
            const auto coordinate = [axis](const Vec3& point) { return AxisValue(point, axis); };
            const auto [first, last] = std::ranges::minmax_element(points, {}, coordinate);
            AxisValue(low, axis) = coordinate(*first);
            AxisValue(high, axis) = coordinate(*last);
        }
        extents.push_back(Vec3Length(high - low));
    }
    return extents;
}

void FindGroupDoublons(DoublesSearch& search, JobControl&) {
    constexpr float partOfRadius = 0.05f;
    Object3D& mesh = *search.welded;
    BuildFaceNeighboursByNormal(mesh, 0);
    const int groupCount = LabelFaceGroupsRecursive(mesh);
    const std::vector<int> reversed = FindReversedFaces(mesh);
    const std::vector<float> extents =
        InflatedGroupExtents(mesh, groupCount, partOfRadius * ObjectRadius(mesh));
    std::vector<char> isDone(groupCount), isSelected(groupCount);
    for (int i = 0; i < FaceCount(mesh); i++) {
        const int group = mesh.faces[i].tag;
        if (isDone[group] != 0) {
            continue;
        }
        const int other = reversed[i] >= 0 ? mesh.faces[reversed[i]].tag : group;
        isSelected[extents[group] < extents[other] ? group : other] = 1;
        isDone[group] = isDone[other] = 1;
    }
    for (ObjectFace& face : mesh.faces) {
        face.mark = isSelected[face.tag];
    }
}

Outcome ShowFaces(Edit& edit, Object3D& mesh) {
    mesh.changed = true;
    edit.scene.faceSelectMode = true;
    edit.scene.vertexSelectMode = false;
    return Done();
}

// What the weld dropped stays as it was.
Outcome ShowDoubles(Edit& edit, DoublesSearch& search) {
    Object3D& mesh = ObjectOf(edit.scene, search.object);
    for (const ObjectFace& face : search.welded->faces) {
        mesh.faces[face.index].mark = face.mark;
    }
    return ShowFaces(edit, mesh);
}

// Null: no face is left.
Mesh WeldForDoubles(const Object3D& mesh) {
    constexpr float anyMapDistance = 1000;
    const Mesh copy = DuplicateObject3D(mesh);
    for (ObjectFace& face : copy->faces) {
        face.mark = 0; // else only the selected ones are welded
    }
    return MergeCloseVertices(*copy, TINY_EPSILON, anyMapDistance, false);
}

Outcome SearchDoubles(Edit& edit, void (*search)(DoublesSearch&, JobControl&)) {
    const std::vector<ObjectRef> target = SingleTarget(edit.scene);
    if (target.empty()) {
        return NothingToDo();
    }
    const ObjectRef object = target.front();
    const Object3D& mesh = ObjectOf(edit.scene, object);
    Mesh welded = WeldForDoubles(mesh);
    if (welded == nullptr) {
        return NothingToDo();
    }
    const bool isTurned = IsStoredInsideOut(edit.scene, object);
    return Later("Doubles", DoublesSearch{std::move(welded), object, isTurned ? -1.0f : 1.0f},
                 search, ShowDoubles);
}

// ---- Deeper regions

struct Region {
    Vec3 sum, contactSum; // of its corners, and of those next to the selection
    float count = 0, contactCount = 0;
};

Vec3 MeanOf(const Vec3& sum, float count) {
    return count > 0 ? sum * (1 / count) : Vec3();
}

std::vector<Region> MeasureRegions(const Object3D& mesh, const std::vector<int>& rings,
                                   int regionCount) {
    std::vector<Region> regions(regionCount);
    for (int i = 0; i < FaceCount(mesh); i++) {
        if (mesh.faces[i].tag <= 0) {
            continue;
        }
        Region& region = regions[mesh.faces[i].tag];
        const auto [a, b, c] = FaceCorners(mesh, mesh.faces[i]);
        region.sum += a + b + c;
        region.count += 3;
        if (rings[i] == 2) {
            region.contactSum += a + b + c;
            region.contactCount += 3;
        }
    }
    return regions;
}

// The axis of the selection's box along which a region lies farthest away; else the upright one.
Vec3 MainAxis(const BoundingTreeNode& box, const std::vector<Region>& regions) {
    std::array<float, 3> farthest = {};
    for (const Region& region : regions) {
        for (int axis = 0; axis < 3 && region.count > 0; axis++) {
            const Vec3 way = MeanOf(region.sum, region.count) - box.centre;
            farthest[axis] = std::max(farthest[axis], std::abs(Vec3Dot(way, box.axes[axis])));
        }
    }
    const auto longest = std::ranges::max_element(farthest);
    return std::ranges::count(farthest, *longest) == 1 ? box.axes[longest - farthest.begin()]
                                                       : UnitAxis(1);
}

} // namespace

Outcome SelectDiscriminateDoubles(Edit& edit) {
    return SearchDoubles(edit, FindDiscriminateDoubles);
}

Outcome SelectGroupDoublons(Edit& edit) {
    return SearchDoubles(edit, FindGroupDoublons);
}

Outcome TagDoublons(Edit& edit) {
    constexpr float smoothCosine = 0.8f;
    const std::vector<ObjectRef> target = SingleTarget(edit.scene);
    if (target.empty() || !HasSelectedFaces(ObjectOf(edit.scene, target.front()))) {
        return NothingToDo();
    }
    Object3D& mesh = ObjectOf(edit.scene, target.front());
    const Mesh welded = WeldForDoubles(mesh);
    if (welded == nullptr) {
        return NothingToDo();
    }
    BuildFaceNeighboursByNormal(*welded, smoothCosine);
    for (ObjectFace& face : welded->faces) {
        face.tag = 0;
    }
    for (int i = 0; i < FaceCount(*welded); i++) {
        if (mesh.faces[welded->faces[i].index].mark != 0 && welded->faces[i].tag == 0) {
            TagFacesRecursive(*welded, i, i, 1);
            welded->faces[i].tag = 1;
        }
    }
    for (const ObjectFace& face : welded->faces) {
        mesh.faces[face.index].mark = face.tag != 0 ? 1 : 0;
    }
    return ShowFaces(edit, mesh);
}

Outcome TagDuplicateFaces(Edit& edit, const DuplicateFaces& options) {
    const std::vector<ObjectRef> target = SingleTarget(edit.scene);
    if (target.empty()) {
        return NothingToDo();
    }
    Object3D& mesh = ObjectOf(edit.scene, target.front());
    const Mesh welded = WeldForDoubles(mesh);
    if (welded == nullptr) {
        return NothingToDo();
    }
    std::ranges::sort(welded->faces, {}, &ObjectFace::index);
    TransformObjectVertices(*welded);
    SlotPictures pictures(edit.scene);
    const auto isWanted = [&](const ObjectFace& face) {
        return !options.onlyTransparent ||
               UvTriangleHasTransparentTexels(pictures[face.nt], VertexMaps(mesh, face));
    };
    for (ObjectFace& face : mesh.faces) {
        face.mark = 0;
    }
    std::map<CornerTriple, int> firstFaces;
    for (int i = 0; i < FaceCount(*welded); i++) {
        const ObjectFace& face = welded->faces[i];
        const CornerTriple twin = options.reversed ? CornerTriple{face.n0, face.n2, face.n1}
                                                   : CornerTriple{face.n0, face.n1, face.n2};
        const auto found = firstFaces.find(FromSmallest(twin));
        if (found != firstFaces.end()) {
            const ObjectFace& first = welded->faces[found->second];
            const int chosen =
                options.reversed && first.calcNormal.y >= 0 ? first.index : face.index;
            mesh.faces[chosen].mark = isWanted(mesh.faces[chosen]) ? 1 : 0;
        }
        firstFaces.try_emplace(FromSmallest({face.n0, face.n1, face.n2}), i);
    }
    return ShowFaces(edit, mesh);
}

Outcome SelectDeeperFollowing(Edit& edit) {
    const std::optional<ObjectRef> current = CurrentObject(edit.scene);
    if (!current || !edit.scene.faceSelectMode ||
        !HasSelectedFaces(ObjectOf(edit.scene, *current))) {
        return NothingToDo();
    }
    Object3D& mesh = ObjectOf(edit.scene, *current);
    const Mesh copy = DuplicateObject3D(mesh);
    BuildFaceNeighboursWelded(*copy);
    for (int i = 0; i < FaceCount(mesh); i++) {
        copy->faces[i].tag = mesh.faces[i].mark != 0 ? 1 : 0;
    }
    const std::unique_ptr<BoundingTreeNode> box = ComputeTaggedFacesBox(*copy, 1);
    PropagateTagRings(*copy);
    std::vector<int> rings;
    for (ObjectFace& face : copy->faces) {
        rings.push_back(face.tag);
        face.tag = face.tag == 1 ? -1 : 0;
    }
    int regionCount = 1;
    for (int i = 0; i < FaceCount(*copy); i++) {
        if (rings[i] == 2 && copy->faces[i].tag == 0) {
            TagFacesRecursive(*copy, i, i, regionCount++);
        }
    }

    const std::vector<Region> regions = MeasureRegions(*copy, rings, regionCount);
    const Vec3 axis = MainAxis(*box, regions);
    const float side = Vec3Dot(box->centre, axis) < 0 ? -1.0f : 1.0f;
    for (int i = 0; i < FaceCount(mesh); i++) {
        const Region& region = regions[std::max(copy->faces[i].tag, 0)];
        const Vec3 way =
            MeanOf(region.sum, region.count) - MeanOf(region.contactSum, region.contactCount);
        if (Vec3Dot(way, axis) * side > 0) {
            mesh.faces[i].mark = 1;
        }
    }
    mesh.changed = true;
    return Done();
}
