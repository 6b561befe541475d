#include "engine/modeller/mapping/charts.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <cmath>
#include <limits>
#include <optional>
#include <vector>

#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/mapping.h"
#include "engine/mesh/normals.h"

namespace {

constexpr float pi = 3.1415927f;

struct Range {
    float low = std::numeric_limits<float>::max();
    float high = std::numeric_limits<float>::lowest();

    void Widen(float value) {
        low = std::min(low, value);
        high = std::max(high, value);
    }
    float Length() const { return std::max(high - low, 0.0f); }
    // 0 at the low end and 1 at the high one; also 0 where there is no length.
    float Relative(float value) const {
        return high > low ? std::clamp((value - low) / (high - low), 0.0f, 1.0f) : 0;
    }
};

template <typename Visit>
void ForEachCorner(const Object3D& object, std::span<const int> faces, Visit visit) {
    for (const int i : faces) {
        for (int corner = 0; corner < 3; corner++) {
            visit(Position(object.vertices[Corner(object.faces[i], corner)]));
        }
    }
}

Range ExtentAlong(const Object3D& object, std::span<const int> faces, const Vec3& direction) {
    Range range;
    ForEachCorner(object, faces, [&](const Vec3& p) { range.Widen(Vec3Dot(p, direction)); });
    return range;
}

Vec3 AreaNormal(const Object3D& object, int face) {
    const auto [a, b, c] = FaceCorners(object, object.faces[face]);
    return Cross(c - a, b - a);
}

// The sum of the faces' normals, where large faces count for more; nothing if they cancel out.
std::optional<Vec3> MeanNormal(const Object3D& object, std::span<const int> faces) {
    Vec3 sum;
    float area = 0;
    for (const int i : faces) {
        const Vec3 normal = AreaNormal(object, i);
        sum += normal;
        area += Vec3Length(normal);
    }
    if (!(Vec3Length(sum) > 1e-4f * area)) {
        return std::nullopt;
    }
    Vec3Normalize(sum);
    return sum;
}

// ---- The rectangle around points of a plane

// Those that no line between others passes outside, in order round them.
std::vector<Vec2> ConvexOutline(std::vector<Vec2>& points) {
    const auto isBefore = [](Vec2 a, Vec2 b) { return a.x != b.x ? a.x < b.x : a.y < b.y; };
    std::ranges::sort(points, isBefore);
    std::vector<Vec2> outline;
    const auto add = [&](Vec2 p, size_t first) {
        const auto turns = [&] {
            const Vec2 last = outline.back() - outline[outline.size() - 2];
            const Vec2 next = p - outline.back();
            return last.x * next.y - last.y * next.x > 0;
        };
        while (outline.size() >= first + 2 && !turns()) {
            outline.pop_back();
        }
        outline.push_back(p);
    };
    for (const Vec2 p : points) {
        add(p, 0);
    }
    const size_t lower = outline.size() - 1;
    for (size_t i = points.size() - 1; i-- > 0;) {
        add(points[i], lower);
    }
    return outline;
}

// The direction of one side of the smallest rectangle around the points.
Vec2 SmallestRectangleSide(std::vector<Vec2>& points) {
    const std::vector<Vec2> outline = ConvexOutline(points);
    Vec2 best = {1, 0};
    float leastArea = std::numeric_limits<float>::max();
    // An outline with many corners is nearly round: some of its sides will do.
    const size_t step = 1 + outline.size() / 64;
    for (size_t i = 0; i + 1 < outline.size(); i += step) {
        Vec2 side = outline[i + 1] - outline[i];
        if (Vec2Normalize(side) == 0) {
            continue;
        }
        Range along, across;
        for (const Vec2 p : outline) {
            along.Widen(Vec2Dot(p, side));
            across.Widen(p.y * side.x - p.x * side.y);
        }
        // Of equally good ones the first counts, whatever the rounding.
        const float area = along.Length() * across.Length();
        if (area < leastArea * 0.9999f) {
            leastArea = area;
            best = side;
        }
    }
    return best;
}

// ---- Charts that may not be flat

// Seen along their mean normal, no face stands steep.
bool BendsLittle(const Object3D& object, std::span<const int> faces) {
    const std::optional<Vec3> mean = MeanNormal(object, faces);
    return mean && std::ranges::all_of(faces, [&](int i) {
               Vec3 normal = AreaNormal(object, i);
               return Vec3Normalize(normal) == 0 || Vec3Dot(normal, *mean) > 0.3f;
           });
}

int AxisToWrapAround(const Object3D& object, std::span<const int> faces, const ChartBox& box) {
    const Vec3& shortest = box.axes[box.ShortestAxis()];
    const bool hasCap = std::ranges::any_of(faces, [&](int i) {
        Vec3 normal = AreaNormal(object, i);
        Vec3Normalize(normal);
        return std::fabs(Vec3Dot(normal, shortest)) > 0.8f;
    });
    return hasCap ? box.LongestAxis() : box.ShortestAxis();
}

ChartSize MapChartAround(Object3D& object, std::span<const int> faces, const ChartBox& box,
                         int axis) {
    const Vec3 centre = box.Centre();
    // v runs down, and u so that the map isn't mirrored on the side that the normals point to.
    const Vec3 along = box.axes[axis].y < 0 ? -box.axes[axis] : box.axes[axis];
    const Vec3 first = box.axes[(axis + 1) % 3];
    float outward = 0;
    for (const int i : faces) {
        outward += Vec3Dot(AreaNormal(object, i), FaceCorners(object, object.faces[i])[0] - centre);
    }
    const Vec3 second = Cross(first, along) * (outward < 0 ? -1.0f : 1.0f);
    const Range height = ExtentAlong(object, faces, along);
    Range turns;
    for (const int i : faces) {
        ObjectFace& face = object.faces[i];
        const std::array<Vec3, 3> corners = FaceCorners(object, face);
        std::array<Vec2, 3> aside;
        for (int corner = 0; corner < 3; corner++) {
            const Vec3 offset = corners[corner] - centre;
            aside[corner] = {Vec3Dot(offset, first), Vec3Dot(offset, second)};
            face.map[corner].y = height.Relative(Vec3Dot(corners[corner], along));
        }
        MapTurns(face, aside);
        for (const Vec2& map : face.map) {
            turns.Widen(map.x);
        }
    }
    for (const int i : faces) {
        for (Vec2& map : object.faces[i].map) {
            map.x = turns.Relative(map.x);
        }
    }
    const float radius = (box.Length((axis + 1) % 3) + box.Length((axis + 2) % 3)) / 4;
    return {turns.Length() * 2 * pi * radius, height.Length()};
}

ChartPlane FitPlaneAcross(const Object3D& object, std::span<const int> faces, const Vec3& normal,
                          ChartSide side) {
    ChartPlane plane;
    plane.normal = normal;
    Vec3 upright, across;
    Vec3PerpendicularBasis(upright, plane.normal, 0);
    across = Cross(upright, plane.normal);

    std::vector<Vec2> points;
    points.reserve(3 * faces.size());
    ForEachCorner(object, faces, [&](const Vec3& p) {
        points.push_back({Vec3Dot(p, across), Vec3Dot(p, upright)});
    });
    const Vec2 edge = SmallestRectangleSide(points);

    // Of the rectangle's four directions v takes the one that leads down the most. On level charts
    // it is the one along z.
    const Vec3 along = across * edge.x + upright * edge.y;
    const Vec3 beside = Cross(along, plane.normal);
    std::vector<Vec3> directions = {along, beside, -along, -beside};
    if (side == ChartSide::Longest) {
        const float alongLength = ExtentAlong(object, faces, along).Length();
        const float besideLength = ExtentAlong(object, faces, beside).Length();
        if (std::fabs(alongLength - besideLength) > 1e-3f * alongLength) {
            const Vec3& longer = alongLength > besideLength ? along : beside;
            directions = {longer, -longer};
        }
    }
    plane.vDirection = *std::ranges::max_element(directions, {}, [](const Vec3& direction) {
        return direction.y + 0.01f * direction.z + 0.001f * direction.x;
    });
    plane.uDirection = Cross(plane.normal, plane.vDirection);

    const Range u = ExtentAlong(object, faces, plane.uDirection);
    const Range v = ExtentAlong(object, faces, plane.vDirection);
    plane.size = {u.Length(), v.Length()};
    const Vec3 first = Position(object.vertices[object.faces[faces[0]].n0]);
    plane.origin = plane.uDirection * u.low + plane.vDirection * v.low +
                   plane.normal * Vec3Dot(first, plane.normal);
    return plane;
}

// Across the shortest axis of the box.
ChartPlane FitThinPlane(const Object3D& object, std::span<const int> faces, const ChartBox& box,
                        ChartSide side) {
    const Vec3& axis = box.axes[box.ShortestAxis()];
    const bool isBehind = Vec3Dot(axis, MeanNormal(object, faces).value_or(axis)) < 0;
    return FitPlaneAcross(object, faces, isBehind ? -axis : axis, side);
}

ChartSize MapChartFlat(Object3D& object, std::span<const int> faces, const ChartPlane& plane) {
    const auto relative = [](float way, float length) {
        return length > 0 ? std::clamp(way / length, 0.0f, 1.0f) : 0;
    };
    for (const int i : faces) {
        ObjectFace& face = object.faces[i];
        const std::array<Vec3, 3> corners = FaceCorners(object, face);
        for (int corner = 0; corner < 3; corner++) {
            const Vec3 offset = corners[corner] - plane.origin;
            face.map[corner] = {relative(Vec3Dot(offset, plane.uDirection), plane.size.width),
                                relative(Vec3Dot(offset, plane.vDirection), plane.size.height)};
        }
    }
    return plane.size;
}

// ---- Finding

void PrepareFlood(Object3D& object, bool continuous) {
    ParallelFor(FaceCount(object), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            ComputeFaceNormal(object.faces[i], object);
            object.faces[i].tag = 0;
        }
    });
    BuildFaceNeighboursAlongSurface(object, continuous);
}

// Adds untagged neighbours of the faces, and theirs, for which joins(from, next) holds.
template <typename Joins>
void SpreadChart(Object3D& object, std::vector<int>& faces, int chart, Joins joins) {
    assert(object.hasNeighbours && chart != 0);
    for (const int face : faces) {
        object.faces[face].tag = chart;
    }
    for (size_t i = 0; i < faces.size(); i++) {
        const ObjectFace& from = object.faces[faces[i]];
        for (const int neighbour : from.neighbour) {
            if (neighbour >= 0 && object.faces[neighbour].tag == 0 &&
                joins(from, object.faces[neighbour])) {
                object.faces[neighbour].tag = chart;
                faces.push_back(neighbour);
            }
        }
    }
}

} // namespace

int TagNormalCharts(Object3D& object, float threshold, bool continuous) {
    PrepareFlood(object, continuous);
    return TagGroups(object, [&](int face, int chart) {
        if (threshold <= Vec3LengthSquared(object.faces[face].normal)) {
            FloodNormalChart(object, face, chart, threshold);
        }
    });
}

int TagFlatCharts(Object3D& object) {
    constexpr float neighbourCosine = 0.985f, wholeCosine = 0.8f;
    PrepareFlood(object, true);
    return TagGroups(object, [&](int face, int chart) {
        std::vector<int> faces = {face};
        const Vec3 first = object.faces[face].normal; // else fine round surfaces would be one chart
        SpreadChart(object, faces, chart, [&](const ObjectFace& from, const ObjectFace& next) {
            return Vec3Dot(next.normal, from.normal) > neighbourCosine &&
                   Vec3Dot(next.normal, first) > wholeCosine;
        });
        const Vec3 mean = MeanNormal(object, faces).value_or(Vec3());
        SpreadChart(object, faces, chart, [&](const ObjectFace&, const ObjectFace& next) {
            return Vec3Dot(next.normal, mean) > wholeCosine;
        });
    });
}

void FloodNormalChart(Object3D& object, int face, int chart, float threshold) {
    std::vector<int> faces = {face};
    SpreadChart(object, faces, chart, [&](const ObjectFace& from, const ObjectFace& next) {
        return Vec3Dot(next.normal, from.normal) > threshold;
    });
}

GroupedNumbers FacesByTag(const Object3D& object, int end) {
    assert(end > 0);
    std::vector<int> tags(object.faces.size());
    std::ranges::transform(object.faces, tags.begin(), &ObjectFace::tag);
    return GroupNumbers(tags, end);
}

ChartPlane FitChartPlane(const Object3D& object, std::span<const int> faces, ChartSide side) {
    const std::optional<Vec3> normal = MeanNormal(object, faces);
    return normal ? FitPlaneAcross(object, faces, *normal, side)
                  : FitThinPlane(object, faces, FitChartBox(object, faces), side);
}

void MapChartPlanarUpright(Object3D& object, std::span<const int> faces, ChartSide side) {
    MapChartFlat(object, faces, FitChartPlane(object, faces, side));
}

ChartSize MapChartOriented(Object3D& object, std::span<const int> faces, float radius) {
    constexpr float thinPart = 0.05f;
    if (BendsLittle(object, faces)) {
        return MapChartFlat(object, faces, FitChartPlane(object, faces, ChartSide::Upright));
    }
    const ChartBox box = FitChartBox(object, faces);
    const bool isThin = box.Length(box.ShortestAxis()) < thinPart * radius;
    return isThin
               ? MapChartFlat(object, faces, FitThinPlane(object, faces, box, ChartSide::Upright))
               : MapChartAround(object, faces, box, AxisToWrapAround(object, faces, box));
}

void MapTurns(ObjectFace& face, const std::array<Vec2, 3>& besideAxis) {
    const std::array<float, 3> turns = TurnsAround(besideAxis);
    for (int i = 0; i < 3; i++) {
        face.map[i].x = turns[i];
    }
}

Vec3 ChartBox::Centre() const {
    Vec3 centre;
    for (int i = 0; i < 3; i++) {
        centre += axes[i] * ((low[i] + high[i]) / 2);
    }
    return centre;
}

int ChartBox::LongestAxis() const {
    return Length(0) >= Length(1) && Length(0) >= Length(2) ? 0 : Length(1) >= Length(2) ? 1 : 2;
}

int ChartBox::ShortestAxis() const {
    return Length(0) <= Length(1) && Length(0) <= Length(2) ? 0 : Length(1) <= Length(2) ? 1 : 2;
}

ChartBox FitChartBox(const Object3D& object, std::span<const int> faces) {
    assert(!faces.empty());
    double area = 0;
    std::array<double, 3> mean = {};
    std::array<std::array<double, 3>, 3> products = {};
    const Vec3 reference = Position(object.vertices[object.faces[faces[0]].n0]);
    for (const int i : faces) {
        const double weight = Vec3Length(AreaNormal(object, i));
        std::array<std::array<double, 3>, 4> points; // the corners and their sum
        points[3] = {};
        const std::array<Vec3, 3> corners = FaceCorners(object, object.faces[i]);
        for (int corner = 0; corner < 3; corner++) {
            const Vec3 p = corners[corner] - reference;
            points[corner] = {p.x, p.y, p.z};
            for (int k = 0; k < 3; k++) {
                points[3][k] += points[corner][k];
            }
        }
        area += weight;
        for (int row = 0; row < 3; row++) {
            mean[row] += weight * points[3][row] / 3;
            for (int column = 0; column < 3; column++) {
                double sum = 0;
                for (const auto& p : points) {
                    sum += p[row] * p[column];
                }
                products[row][column] += weight * sum / 12;
            }
        }
    }

    ChartBox box;
    box.axes = {Vec3{1, 0, 0}, Vec3{0, 1, 0}, Vec3{0, 0, 1}};
    if (area > 0) {
        Mat4 covariance, vectors;
        for (int row = 0; row < 3; row++) {
            for (int column = 0; column < 3; column++) {
                covariance[row * 4 + column] = static_cast<float>(
                    (products[row][column] - mean[row] * mean[column] / area) / area);
            }
        }
        Mat4SymmetricEigenvectors(vectors, covariance);
        for (int row = 0; row < 3; row++) {
            Vec3 axis = {vectors[row * 4], vectors[row * 4 + 1], vectors[row * 4 + 2]};
            if (Vec3Normalize(axis) > 0) {
                box.axes[row] = axis;
            }
        }
    }
    std::array<Range, 3> ranges;
    ForEachCorner(object, faces, [&](const Vec3& p) {
        for (int i = 0; i < 3; i++) {
            ranges[i].Widen(Vec3Dot(p, box.axes[i]));
        }
    });
    for (int i = 0; i < 3; i++) {
        box.low[i] = ranges[i].low;
        box.high[i] = ranges[i].high;
    }
    return box;
}
