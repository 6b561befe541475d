#include "engine/modeller/modelling/unseen_faces.h"

#include <algorithm>
#include <atomic>
#include <cassert>
#include <cmath>
#include <numbers>
#include <numeric>

#include "engine/geometry/depth_map.h"
#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/face_tree.h"
#include "engine/mesh/object_merge.h"
#include "engine/mesh/packed_mesh.h"
#include "engine/mesh/smooth_seams.h"
#include "engine/mesh/transforms.h"
#include "platform/basics/convert.h"
#include "platform/jobs/jobs.h"

namespace {

// Cells along each side of the depth maps: enough for the faces to be told apart.
int MapSideFor(const Object3D& object) {
    constexpr float cellsPerFace = 16;
    const float wanted = cellsPerFace * std::sqrt(static_cast<float>(object.faces.size()));
    return std::clamp(static_cast<int>(wanted), 512, 2048);
}

constexpr Vec3 tilts[] = {{0, 0, 0},    {45, 0, 0},   {-45, 0, 0},  {0, 0, 45},   {0, 0, -45},
                          {25, 0, 0},   {-25, 0, 0},  {0, 0, 25},   {0, 0, -25},  {65, 0, 0},
                          {-65, 0, 0},  {0, 0, 65},   {0, 0, -65},  {80, 0, 0},   {-80, 0, 0},
                          {0, 0, 80},   {0, 0, -80},  {12, 0, 0},   {-12, 0, 0},  {0, 0, 12},
                          {0, 0, -12},  {33, 0, 0},   {-33, 0, 0},  {0, 0, 33},   {0, 0, -33},
                          {6, 0, 0},    {-6, 0, 0},   {0, 0, 6},    {0, 0, -6},   {20, 20, 0},
                          {-20, 20, 0}, {0, 20, 20},  {0, 20, -20}, {20, -20, 0}, {-20, -20, 0},
                          {0, -20, 20}, {0, -20, -20}};

// Twice the area on the map, with the sign of its turning sense there.
float AreaOnMap(const Vec3& a, const Vec3& b, const Vec3& c) {
    return (c.y - a.y) * (b.x - a.x) - (b.y - a.y) * (c.x - a.x);
}

// The vertices as x and y on a depth map, and how far away.
PackedArray<Vec3> ProjectVertices(const Object3D& object, const Mat4& view, int mapSide) {
    PackedArray<Vec3> places(object.vertices.size());
    for (size_t i = 0; i < places.size(); i++) {
        const Vec3 seen = Transformed(Position(object.vertices[i]), view);
        places[i] = {seen.x, seen.z, seen.y};
    }
    const PositionBox box = FindPositionBox(places);
    const Vec3 size = box.max - box.min;
    // A view of a flat object's edge shows it as a line.
    const auto scale = static_cast<float>(mapSide - 1);
    const float scaleX = size.x > 0 ? scale / size.x : 0, scaleY = size.y > 0 ? scale / size.y : 0;
    for (Vec3& place : places) {
        place = {(place.x - box.min.x) * scaleX, (place.y - box.min.y) * scaleY, place.z};
    }
    return places;
}

// Small faces may lie between the middles of all cells; then their own middle decides.
bool IsSeen(const Vec3& a, const Vec3& b, const Vec3& c, std::span<float> map, int mapSide,
            float cullSign) {
    if (AreaOnMap(a, b, c) * cullSign > 0) {
        return false;
    }
    if (!RasterizeTriangleDepth(a, b, c, map, mapSide, DepthMode::IsAllHidden, cullSign)) {
        return true;
    }
    constexpr float smallFace = 4; // cells
    const auto [left, right] = std::minmax({a.x, b.x, c.x});
    const auto [top, bottom] = std::minmax({a.y, b.y, c.y});
    if (right - left > smallFace && bottom - top > smallFace) {
        return false;
    }
    const Vec3 middle = (a + b + c) * (1 / 3.0f);
    const int column = TruncateToRange(middle.x, 0, mapSide - 1);
    const int row = TruncateToRange(middle.y, 0, mapSide - 1);
    return std::min({a.z, b.z, c.z}) <= map[column + mapSide * row];
}

void LookFrom(const Object3D& object, const Mat4& view, float cullSign, bool isFirst,
              std::vector<std::atomic<char>>& isSeen) {
    const int mapSide = MapSideFor(object);
    const PackedArray<Vec3> places = ProjectVertices(object, view, mapSide);
    float farthest = places[0].z;
    for (const Vec3& place : places) {
        farthest = std::max(farthest, place.z);
    }
    std::vector<float> map(static_cast<size_t>(mapSide) * mapSide, farthest);
    for (const ObjectFace& face : object.faces) {
        RasterizeTriangleDepth(places[face.n0], places[face.n1], places[face.n2], map, mapSide,
                               DepthMode::KeepSmaller, cullSign);
    }
    for (size_t i = 0; i < object.faces.size(); i++) {
        const ObjectFace& face = object.faces[i];
        const Vec3 &a = places[face.n0], &b = places[face.n1], &c = places[face.n2];
        if (isSeen[i] == 0 && (IsSeen(a, b, c, map, mapSide, cullSign) ||
                               (isFirst && AreaOnMap(a, b, c) * cullSign > 0))) {
            isSeen[i] = 1;
        }
    }
}

} // namespace

std::vector<Mat4> ViewsAround(const Mat4& view) {
    std::vector<Mat4> views;
    for (const Vec3& tilt : tilts) {
        Mat4RotateEulerDegreesVec(views.emplace_back(view), tilt);
    }
    return views;
}

std::vector<Mat4> ViewsFromSide(float rx, float ry, float rz) {
    Mat4 view;
    Mat4RotateEulerDegrees(view, rx, ry, rz);
    return ViewsAround(view);
}

std::vector<Mat4> ViewsFromAbove() {
    constexpr int sides = 6;
    std::vector<Mat4> views = ViewsFromSide(0, 0, 0);
    for (int i = 0; i < sides; i++) {
        const float angle = 2 * std::numbers::pi_v<float> * static_cast<float>(i) / sides;
        Vec3 direction = {0.5f * std::cos(angle), 0.3f, 0.5f * std::sin(angle)};
        Vec3Normalize(direction);
        Mat4 towards, view;
        Mat4OrientYAlong(towards, {}, direction);
        Mat4Inverse(view, towards);
        const std::vector<Mat4> around = ViewsAround(view);
        views.insert(views.end(), around.begin(), around.end());
    }
    return views;
}

std::vector<Mat4> ViewsFromEverywhere() {
    constexpr int rows = 16, columns = 16;
    std::vector<Mat4> views;
    for (int i = 0; i < rows * columns; i++) {
        const float height = std::numbers::pi_v<float> * static_cast<float>(i / columns - 8) / rows;
        const float around =
            2 * std::numbers::pi_v<float> * static_cast<float>(i % columns - 8) / columns;
        const Vec3 direction = {std::cos(around) * std::cos(height), std::sin(height),
                                std::sin(around) * std::cos(height)};
        Mat4 towards;
        Mat4OrientYAlong(towards, {}, direction);
        Mat4Inverse(views.emplace_back(), towards);
    }
    return views;
}

bool DeleteUnseenFaces(Object3D& object, std::span<const Mat4> views, float cullSign,
                       JobControl* control) {
    assert(!views.empty() && (cullSign == 0 || std::fabs(cullSign) == 1));
    if (object.faces.empty()) {
        return false;
    }
    std::vector<std::atomic<char>> isSeen(object.faces.size());
    std::atomic<int> done = 0;
    ParallelFor(static_cast<int>(views.size()), 1, [&](int begin, int end) {
        for (int i = begin; i < end && !IsCancelled(control); i++) {
            LookFrom(object, views[i], cullSign, i == 0, isSeen);
            ReportProgress(control, static_cast<float>(++done) / static_cast<float>(views.size()));
        }
    });
    if (IsCancelled(control)) {
        return false;
    }
    const std::unique_ptr<Object3D> copy = DuplicateObject3D(object);
    for (size_t i = 0; i < isSeen.size(); i++) {
        copy->faces[i].tag = isSeen[i];
    }
    const std::unique_ptr<Object3D> seen = ExtractTaggedFaces(*copy, 1);
    if (seen == nullptr || FaceCount(*seen) == FaceCount(object)) {
        return false;
    }
    TakeGeometry(object, std::move(*seen));
    ComputeNormalsKeepingSeams(object);
    return true;
}

namespace {

Vec3 MiddleOf(const std::array<Vec3, 3>& corners) {
    return (corners[0] + corners[1] + corners[2]) * (1 / 3.0f);
}

class ExteriorSearch {
public:
    ExteriorSearch(const Object3D& object, float frontSign)
        : object(object),
          frontSign(frontSign),
          tree(BuildFaceTree(object)),
          top(object.vertices[0].calcPosition.y),
          bottom(top) {
        for (const ObjectVertex& vertex : object.vertices) {
            top = std::min(top, vertex.calcPosition.y);
            bottom = std::max(bottom, vertex.calcPosition.y);
        }
        const float beyond = std::max((bottom - top) * 0.1f, TINY_EPSILON);
        top -= beyond;
        bottom += beyond;
    }

    bool IsExterior(const ObjectFace& face) const {
        const std::array<Vec3, 3> corners = FaceCalcCorners(object, face);
        const Vec3 middle = MiddleOf(corners), front = face.calcNormal * frontSign;
        if (IsCovered(corners, middle, front)) {
            return false;
        }
        Vec3 least = corners[0], most = corners[0];
        for (const Vec3& corner : corners) {
            least = {std::min(least.x, corner.x), std::min(least.y, corner.y),
                     std::min(least.z, corner.z)};
            most = {std::max(most.x, corner.x), std::max(most.y, corner.y),
                    std::max(most.z, corner.z)};
        }
        const Vec3 size = most - least;
        const float reach = 2 * std::max({size.x, size.y, size.z});
        for (const Vec3& start : {middle, (middle + corners[0]) * 0.5f,
                                  (middle + corners[1]) * 0.5f, (middle + corners[2]) * 0.5f}) {
            for (int i = 0; i < 8; i++) {
                const Vec3 target = {middle.x + (i & 4 ? reach : -reach), i & 1 ? top : bottom,
                                     middle.z + (i & 2 ? reach : -reach)};
                if (Vec3Dot(target - start, front) > 0 && !IsBlocked(start, target)) {
                    return true;
                }
            }
        }
        return false;
    }

private:
    // Lying faces with something over all of their front.
    bool IsCovered(const std::array<Vec3, 3>& corners, const Vec3& middle,
                   const Vec3& front) const {
        constexpr float lying = 0.5f;
        if (std::abs(front.y) <= lying) {
            return false;
        }
        const Vec3 way = front * ((bottom - top) * 2);
        return IsBlocked(middle, middle + way) &&
               std::ranges::all_of(corners, [&](const Vec3& corner) {
                   const Vec3 start = (corner * 3 + middle) * 0.25f;
                   return IsBlocked(start, start + way);
               });
    }

    // By another face than the one that holds the start.
    bool IsBlocked(const Vec3& start, const Vec3& end) const {
        FaceProbe probe = MakeFaceProbe(start, end);
        probe.beyond = (bottom - top) * TINY_EPSILON;
        return FindFirstFace(tree, probe).face >= 0;
    }

    const Object3D& object;
    float frontSign;
    FaceTree tree;
    float top, bottom; // a little beyond the object; up is -y
};

int CountMarkedOrOpen(const Object3D& object, const ObjectFace& face) {
    return static_cast<int>(std::ranges::count_if(
        face.neighbour, [&](int other) { return other < 0 || object.faces[other].mark != 0; }));
}

// Marks faces with two or more sides that are open or marked, until there are none.
void CloseGaps(Object3D& object) {
    std::vector<int> waiting(object.faces.size());
    std::iota(waiting.begin(), waiting.end(), 0);
    while (!waiting.empty()) {
        ObjectFace& face = object.faces[waiting.back()];
        waiting.pop_back();
        if (face.mark == 0 && CountMarkedOrOpen(object, face) >= 2) {
            face.mark = 1;
            std::ranges::copy_if(face.neighbour, std::back_inserter(waiting),
                                 [](int other) { return other >= 0; });
        }
    }
}

void SpreadInPlanes(Object3D& object) {
    constexpr float samePlane = 0.99f;
    std::vector<int> reached;
    for (int i = 0; i < FaceCount(object); i++) {
        if (object.faces[i].mark != 0) {
            reached.push_back(i);
        }
    }
    for (size_t i = 0; i < reached.size(); i++) {
        const ObjectFace& face = object.faces[reached[i]];
        for (const int other : face.neighbour) {
            if (other < 0 || object.faces[other].mark != 0) {
                continue;
            }
            ObjectFace& next = object.faces[other];
            const Vec3 way =
                MiddleOf(FaceCalcCorners(object, next)) - MiddleOf(FaceCalcCorners(object, face));
            if (Vec3Dot(face.calcNormal, next.calcNormal) > samePlane &&
                std::abs(Vec3Dot(face.calcNormal, way)) < Vec3Length(way) * SMALL_EPSILON) {
                next.mark = 1;
                reached.push_back(other);
            }
        }
    }
}

} // namespace

void MarkExteriorFaces(Object3D& object, float frontSign) {
    assert(std::fabs(frontSign) == 1);
    if (object.faces.empty()) {
        return;
    }
    ComputeNormalsKeepingSeams(object);
    TransformObjectVertices(object);
    BuildFaceNeighboursWelded(object);
    const ExteriorSearch search(object, frontSign);
    ParallelFor(FaceCount(object), 256, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            object.faces[i].mark = search.IsExterior(object.faces[i]) ? 1 : 0;
        }
    });
    CloseGaps(object);
    SpreadInPlanes(object);
    CloseGaps(object);
    for (ObjectFace& face : object.faces) {
        const bool isAlone = std::ranges::all_of(
            face.neighbour, [&](int other) { return other < 0 || object.faces[other].mark == 0; });
        face.mark = isAlone ? 0 : face.mark;
    }
}
