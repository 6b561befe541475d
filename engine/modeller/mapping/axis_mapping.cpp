#include "engine/modeller/mapping/axis_mapping.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <limits>
#include <vector>

#include "engine/mesh/bounding_tree.h"
#include "engine/mesh/corner_maps.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"
#include "engine/modeller/mapping/charts.h"
#include "engine/modeller/mapping/map_relaxation.h"
#include "platform/jobs/jobs.h"

namespace {

constexpr float pi = 3.1415927f;

std::vector<int> WorkingFaces(const Object3D& object) {
    assert(IsSoundMesh(object));
    std::vector<int> marked, all;
    for (int i = 0; i < FaceCount(object); i++) {
        all.push_back(i);
        if (object.faces[i].mark != 0) {
            marked.push_back(i);
        }
    }
    return marked.empty() ? all : marked;
}

// Each once, in their order.
std::vector<int> VerticesOf(const Object3D& object, std::span<const int> faces) {
    std::vector<bool> isUsed(object.vertices.size());
    for (const int i : faces) {
        for (int corner = 0; corner < 3; corner++) {
            isUsed[Corner(object.faces[i], corner)] = true;
        }
    }
    std::vector<int> vertices;
    for (int i = 0; i < VertexCount(object); i++) {
        if (isUsed[i]) {
            vertices.push_back(i);
        }
    }
    return vertices;
}

// Moves the faces' coordinates on one axis of the map into 0 to 1.
void StretchMaps(Object3D& object, std::span<const int> faces, float Vec2::*axis) {
    float low = std::numeric_limits<float>::max(), high = std::numeric_limits<float>::lowest();
    for (const int i : faces) {
        for (const Vec2& map : object.faces[i].map) {
            low = std::min(low, map.*axis);
            high = std::max(high, map.*axis);
        }
    }
    for (const int i : faces) {
        for (Vec2& map : object.faces[i].map) {
            map.*axis = high > low ? (map.*axis - low) / (high - low) : 0;
        }
    }
}

// An axis with two directions beside it.
struct AxisFrame {
    Vec3 centre, along, first, second;

    Vec2 Beside(const Vec3& direction) const {
        return {Vec3Dot(direction, first), Vec3Dot(direction, second)};
    }
};

// Seen from outside, a map with u around and v along this axis isn't mirrored.
AxisFrame FrameOf(const Vec3& centre, const Vec3& along) {
    AxisFrame frame = {centre, along, {}, {}};
    Vec3PerpendicularBasis(frame.first, along, 1);
    frame.second = Cross(frame.first, along);
    return frame;
}

// The axis of a box has no direction of its own: v runs down it.
Vec3 PointedDown(const Vec3& axis) {
    return axis.y < 0 ? -axis : axis;
}

// Turns the frame so that the vertex that lies farthest beside the axis, along its first direction,
// has the turn 0: the seam comes to lie there.
void StartAtFarthest(AxisFrame& frame, const Object3D& object, std::span<const int> vertices) {
    Vec2 farthest;
    for (const int i : vertices) {
        const Vec2 beside = frame.Beside(Position(object.vertices[i]) - frame.centre);
        farthest = beside.x > farthest.x ? beside : farthest;
    }
    if (Vec2Normalize(farthest) > 0) {
        const Vec3 first = frame.first * farthest.x + frame.second * farthest.y;
        frame.second = frame.second * farthest.x - frame.first * farthest.y;
        frame.first = first;
    }
}

// Turns the frame so that u goes on from one along another axis.
void StartLike(AxisFrame& frame, const AxisFrame& previous) {
    Vec3 first = previous.first - frame.along * Vec3Dot(previous.first, frame.along);
    if (Vec3Normalize(first) > 0) {
        frame.first = first;
        frame.second = Cross(first, frame.along);
    }
}

// besideOf(vertex) tells the direction that u follows.
template <typename BesideOf>
void MapAroundAxis(Object3D& object, std::span<const int> faces, const AxisFrame& frame, bool keepU,
                   BesideOf besideOf) {
    CopyVertexMapsToFaces(object);
    for (const int i : faces) {
        ObjectFace& face = object.faces[i];
        const std::array<Vec2, 3> beside = {besideOf(object.vertices[face.n0]),
                                            besideOf(object.vertices[face.n1]),
                                            besideOf(object.vertices[face.n2])};
        if (!keepU) {
            MapTurns(face, beside);
        }
        for (int corner = 0; corner < 3; corner++) {
            const Vec3 p = Position(object.vertices[Corner(face, corner)]);
            face.map[corner].y = Vec3Dot(p - frame.centre, frame.along);
        }
    }
    if (!keepU) {
        StretchMaps(object, faces, &Vec2::x);
    }
    StretchMaps(object, faces, &Vec2::y);
    ShareVerticesByFaceMaps(object);
    object.changed = true;
}

AxisFrame FrameAlongLongestExtent(const Object3D& object, std::span<const int> vertices) {
    Vec3 sum, low, high;
    for (const int i : vertices) {
        const Vec3 p = Position(object.vertices[i]);
        const bool isFirst = i == vertices.front();
        low = isFirst ? p : Vec3{std::min(low.x, p.x), std::min(low.y, p.y), std::min(low.z, p.z)};
        high =
            isFirst ? p : Vec3{std::max(high.x, p.x), std::max(high.y, p.y), std::max(high.z, p.z)};
        sum += p;
    }
    const Vec3 size = high - low;
    const Vec3 axis = size.x > size.y && size.x > size.z ? Vec3{1, 0, 0}
                      : size.z > size.y                  ? Vec3{0, 0, 1}
                                                         : Vec3{0, 1, 0};
    return FrameOf(sum * (1 / static_cast<float>(vertices.size())), axis);
}

// ---- Boxes along a bent shape

void CollectBoxes(const BoundingTreeNode& box, int levels,
                  std::vector<const BoundingTreeNode*>& boxes) {
    if (levels == 0 || (box.front == nullptr && box.back == nullptr)) {
        boxes.push_back(&box);
        return;
    }
    for (const auto* half : {&box.front, &box.back}) {
        if (*half != nullptr) {
            CollectBoxes(**half, levels - 1, boxes);
        }
    }
}

BoundingTreeNode WithoutHalves(const BoundingTreeNode& box) {
    return {.centre = box.centre,
            .axes = box.axes,
            .maxExtent = box.maxExtent,
            .minExtent = box.minExtent};
}

BoundingTreeNode AsBoundingBox(const ChartBox& box) {
    BoundingTreeNode result = {.centre = box.Centre(), .axes = box.axes};
    for (int i = 0; i < 3; i++) {
        result.maxExtent[i] = box.Length(i) / 2;
        result.minExtent[i] = -box.Length(i) / 2;
    }
    return result;
}

struct Segment {
    AxisFrame frame;
    float halfLength = 0;
};

Segment SegmentOf(const BoundingTreeNode& box, const Vec3& direction) {
    int axis = 0;
    for (int i = 1; i < 3; i++) {
        if (std::fabs(Vec3Dot(box.axes[i], direction)) >
            std::fabs(Vec3Dot(box.axes[axis], direction))) {
            axis = i;
        }
    }
    const bool isReversed = Vec3Dot(box.axes[axis], direction) < 0;
    const Vec3 centre =
        box.centre + box.axes[axis] * ((box.maxExtent[axis] + box.minExtent[axis]) / 2);
    return {FrameOf(centre, isReversed ? -box.axes[axis] : box.axes[axis]),
            (box.maxExtent[axis] - box.minExtent[axis]) / 2};
}

// ---- The directions of the automatic mapper: 32 heights, with 64 directions around each

constexpr int heightCount = 32, turnCount = 64;
constexpr float directionStep = 2 * pi / 64;

Vec3 MapDirection(int number) {
    const float height = static_cast<float>(number / turnCount - heightCount / 2) * directionStep;
    const float turn = static_cast<float>(number % turnCount) * directionStep;
    return {std::sin(turn) * std::cos(height), std::sin(height), std::cos(turn) * std::cos(height)};
}

// The first of those that the normal is closest to; -1: it has no direction.
int NearestDirection(const Vec3& normal, std::span<const Vec3> directions) {
    constexpr float leastCosine = 0.7f;
    if (!(Vec3LengthSquared(normal) > 0)) {
        return -1; // also when it is no number
    }
    // At each height only the two directions beside the normal come into question.
    const float turn = std::atan2(normal.x, normal.z) / directionStep;
    const int before = static_cast<int>(std::floor(turn)) + turnCount;
    const int first = std::min(before % turnCount, (before + 1) % turnCount);
    const int second = std::max(before % turnCount, (before + 1) % turnCount);
    int nearest = -1;
    float cosine = leastCosine;
    for (int height = 0; height < heightCount; height++) {
        for (const int candidate : {height * turnCount + first, height * turnCount + second}) {
            const float dot = Vec3Dot(directions[candidate], normal);
            if (dot > cosine) {
                cosine = dot;
                nearest = candidate;
            }
        }
    }
    return nearest;
}

} // namespace

void MapOrientedBox(Object3D& object) {
    const std::vector<int> faces = WorkingFaces(object);
    if (faces.empty()) {
        return;
    }
    const AxisFrame frame = FrameAlongLongestExtent(object, VerticesOf(object, faces));
    MapAroundAxis(object, faces, frame, false, [&](const ObjectVertex& vertex) {
        return frame.Beside(Position(vertex) - frame.centre);
    });
}

void MapOrientedNormals(Object3D& object) {
    const std::vector<int> faces = WorkingFaces(object);
    if (faces.empty()) {
        return;
    }
    const AxisFrame frame = FrameAlongLongestExtent(object, VerticesOf(object, faces));
    MapAroundAxis(object, faces, frame, false,
                  [&](const ObjectVertex& vertex) { return frame.Beside(vertex.normal); });
}

std::vector<BoundingTreeNode> MapOrientedCylindrical(Object3D& object, bool keepU) {
    const std::vector<int> faces = WorkingFaces(object);
    if (faces.empty()) {
        return {};
    }
    const ChartBox box = FitChartBox(object, faces);
    AxisFrame frame = FrameOf(box.Centre(), PointedDown(box.axes[box.LongestAxis()]));
    StartAtFarthest(frame, object, VerticesOf(object, faces));
    MapAroundAxis(object, faces, frame, keepU, [&](const ObjectVertex& vertex) {
        return frame.Beside(Position(vertex) - frame.centre);
    });
    std::vector<BoundingTreeNode> used;
    used.push_back(AsBoundingBox(box));
    return used;
}

std::vector<BoundingTreeNode> MapOrientedCylindricalDepth(Object3D& object, bool inFour,
                                                          bool keepU) {
    const std::vector<int> faces = WorkingFaces(object);
    if (faces.empty()) {
        return {};
    }
    for (ObjectFace& face : object.faces) {
        face.tag = 0;
    }
    for (const int i : faces) {
        object.faces[i].tag = 1;
    }
    const int levels = inFour ? 2 : 1;
    const auto tree = BuildBoundingTree(object, 1, levels);
    const Vec3 direction = PointedDown(tree->axes[LongestAxis(*tree)]);
    std::vector<const BoundingTreeNode*> boxes;
    CollectBoxes(*tree, levels, boxes);
    std::vector<BoundingTreeNode> used;
    used.push_back(WithoutHalves(*tree));
    std::vector<Segment> segments;
    for (const BoundingTreeNode* box : boxes) {
        segments.push_back(SegmentOf(*box, direction));
        used.push_back(WithoutHalves(*box));
    }
    std::ranges::stable_sort(segments, {}, [&](const Segment& segment) {
        return Vec3Dot(segment.frame.centre, direction);
    });
    const std::vector<int> vertices = VerticesOf(object, faces);
    StartAtFarthest(segments[0].frame, object, vertices);
    for (size_t k = 1; k < segments.size(); k++) {
        StartLike(segments[k].frame, segments[k - 1].frame);
    }

    // Each vertex takes the segment beside which it lies whose axis is nearest.
    std::vector<int> segmentOf(object.vertices.size(), -1);
    const float scale = 1 / static_cast<float>(segments.size());
    std::vector<float> heights(object.vertices.size());
    for (const int i : vertices) {
        float nearest = std::numeric_limits<float>::max();
        for (int k = 0; k < static_cast<int>(segments.size()); k++) {
            const auto& [frame, halfLength] = segments[k];
            const Vec3 offset = Position(object.vertices[i]) - frame.centre;
            const float along = Vec3Dot(offset, frame.along);
            const float distance = Vec2Length(frame.Beside(offset));
            if (std::fabs(along) <= 1.1f * halfLength && distance < nearest) {
                nearest = distance;
                segmentOf[i] = k;
                const float place = halfLength > 0 ? (along + halfLength) / (2 * halfLength) : 0.5f;
                heights[i] = (static_cast<float>(k) + place) * scale;
            }
        }
    }
    CopyVertexMapsToFaces(object);
    for (const int i : faces) {
        ObjectFace& face = object.faces[i];
        const std::array<Vec2, 3> before = face.map;
        std::array<Vec2, 3> beside;
        for (int corner = 0; corner < 3; corner++) {
            const int vertex = Corner(face, corner);
            if (segmentOf[vertex] >= 0) {
                const AxisFrame& frame = segments[segmentOf[vertex]].frame;
                beside[corner] = frame.Beside(Position(object.vertices[vertex]) - frame.centre);
            }
        }
        MapTurns(face, beside);
        for (int corner = 0; corner < 3; corner++) {
            const int vertex = Corner(face, corner);
            const bool isMapped = segmentOf[vertex] >= 0;
            face.map[corner] = {isMapped && !keepU ? face.map[corner].x : before[corner].x,
                                isMapped ? heights[vertex] : before[corner].y};
        }
    }
    for (ObjectFace& face : object.faces) {
        face.tag = 0;
    }
    ShareVerticesByFaceMaps(object);
    object.changed = true;
    return used;
}

void SphericalMapCoord(Object3D& object, int axis, bool organic) {
    assert(axis >= 0 && axis <= 2);
    for (ObjectFace& face : object.faces) {
        // The axis takes the place of the last coordinate, and the two others go round it.
        const std::array<Vec3, 3> corners = FaceCorners(object, face);
        std::array<Vec2, 3> beside;
        std::array<float, 3> heights;
        for (int corner = 0; corner < 3; corner++) {
            const auto [x, y, z] = corners[corner];
            const Vec3 p = axis == 0 ? Vec3{x, z, y} : axis == 1 ? Vec3{y, x, z} : Vec3{z, y, x};
            const float length = Vec3Length(p);
            const float sine = length > 0 ? std::clamp(p.z / length, -1.0f, 1.0f) : 0;
            heights[corner] = std::asin(sine) / pi + 0.5f;
            beside[corner] = {p.x, p.y};
        }
        MapTurns(face, beside);
        for (int corner = 0; corner < 3; corner++) {
            face.map[corner] = {heights[corner], face.map[corner].x};
        }
        face.tag = 0;
        face.mark = 0;
    }
    for (ObjectVertex& vertex : object.vertices) {
        vertex.tag = 0;
        vertex.keyFlag = 0;
    }
    ShareVerticesByFaceMaps(object);
    CompactObjectVertices(object);
    if (organic) {
        RelaxPartMapping(object, LoadAutoMapState(object)[0], 32, 4);
    }
    FitMapToRect(object, 0, 0, 1, 1);
    object.changed = true;
}

void AutomaticMapper(Object3D& object, const AutomaticMapOptions& options) {
    std::vector<Vec3> directions(heightCount * turnCount);
    for (int i = 0; i < static_cast<int>(directions.size()); i++) {
        directions[i] = MapDirection(i);
    }
    Mat4 turn;
    Mat4Identity(turn);
    Mat4RotateEulerDegreesVec(turn, StandingRotation(object));
    const std::vector<int> faces = WorkingFaces(object);
    std::vector<int> nearest(faces.size());
    ParallelFor(static_cast<int>(faces.size()), 4096, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            ComputeFaceNormal(object.faces[faces[i]], object);
            const Vec3 normal = Transformed(object.faces[faces[i]].normal, turn);
            nearest[i] = NearestDirection(normal, directions);
            if (options.bothSides) {
                const int behind = NearestDirection(-normal, directions);
                const auto cosineOf = [&](int direction) {
                    return direction < 0 ? 0 : std::fabs(Vec3Dot(directions[direction], normal));
                };
                const float front = cosineOf(nearest[i]), back = cosineOf(behind);
                if (back > front || (back == front && behind < nearest[i])) {
                    nearest[i] = behind;
                }
            }
        }
    });

    // Of a vertex's faces the one with the latest direction counts.
    std::vector<int> directionOf(object.vertices.size(), -1);
    for (size_t i = 0; i < faces.size(); i++) {
        for (int corner = 0; corner < 3; corner++) {
            int& direction = directionOf[Corner(object.faces[faces[i]], corner)];
            direction = std::max(direction, nearest[i]);
        }
    }
    std::vector<Mat4> views(directions.size());
    for (size_t i = 0; i < directions.size(); i++) {
        Mat4 view;
        Mat4LookAlong(view, directions[i], -directions[i], 0);
        view[12] = view[13] = view[14] = 0;
        Mat4Multiply(views[i], turn, view);
    }
    CornerMaps maps = MapsOfCorners(object);
    for (size_t i = 0; i < faces.size(); i++) {
        constexpr float mostApart = 0.7f; // cosine: farther ones would stretch the face
        const ObjectFace& face = object.faces[faces[i]];
        for (int corner = 0; corner < 3 && nearest[i] >= 0; corner++) {
            const int vertex = Corner(face, corner), shared = directionOf[vertex];
            const bool takesShared =
                Vec3Dot(directions[shared], directions[nearest[i]]) > mostApart;
            const Vec3 seen = Transformed(Position(object.vertices[vertex]),
                                          views[takesShared ? shared : nearest[i]]);
            maps[faces[i]][corner] = Vec2{seen.x, seen.y} * options.scale;
        }
    }
    ShareVerticesByMaps(object, maps);
    for (ObjectFace& face : object.faces) {
        face.mark = 0;
    }
    object.changed = true;
}
