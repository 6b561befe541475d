#include "engine/runtime/volumes/metaball_field.h"

#include <algorithm>
#include <cmath>

#include "engine/runtime/volumes/metaball_lanes.h"
#include "platform/basics/convert.h"

namespace {

constexpr float nearestSquared = 1e-12f; // keeps the field finite on the sources themselves

template <typename Source>
bool AddSource(std::vector<Source>& sources, const Source& source) {
    if (std::ssize(sources) >= maximumMetaballSources) {
        return false;
    }
    sources.push_back(source);
    return true;
}

float SquaredLength(float x, float y, float z) {
    return std::max(x * x + y * y + z * z, nearestSquared);
}

template <size_t count>
using Values = std::array<float, count>;

template <size_t count>
void AddBalls(const MetaballField& field, const PointLanes<count>& points, Values<count>& sums) {
    for (const Metaball& ball : field.balls) {
        for (size_t i = 0; i < count; i++) {
            sums[i] += ball.strength / SquaredLength(points.x[i] - ball.centre.x,
                                                     points.y[i] - ball.centre.y,
                                                     points.z[i] - ball.centre.z);
        }
    }
}

// By the nearest point of each tube.
template <size_t count>
void AddTubes(const MetaballField& field, const PointLanes<count>& points, Values<count>& sums) {
    for (const MetaballTube& tube : field.tubes) {
        const Vec3 along = tube.b - tube.a;
        const float length = SquaredLength(along.x, along.y, along.z);
        for (size_t i = 0; i < count; i++) {
            const float x = points.x[i] - tube.a.x, y = points.y[i] - tube.a.y,
                        z = points.z[i] - tube.a.z;
            const float t =
                std::clamp((x * along.x + y * along.y + z * along.z) / length, 0.0f, 1.0f);
            const float strength = tube.strengthA + t * (tube.strengthB - tube.strengthA);
            sums[i] += strength / SquaredLength(x - along.x * t, y - along.y * t, z - along.z * t);
        }
    }
}

template <size_t count>
Values<count> Evaluate(const MetaballField& field, const PointLanes<count>& points) {
    Values<count> sums = {};
    AddBalls(field, points, sums);
    AddTubes(field, points, sums);
    return sums;
}

// Of balls alone, by their formula.
template <size_t count>
PointLanes<count> GradientOfBalls(const MetaballField& field, const PointLanes<count>& points) {
    PointLanes<count> sum;
    for (const Metaball& ball : field.balls) {
        for (size_t i = 0; i < count; i++) {
            const float x = points.x[i] - ball.centre.x, y = points.y[i] - ball.centre.y,
                        z = points.z[i] - ball.centre.z;
            const float squared = SquaredLength(x, y, z);
            const float slope = 2 * ball.strength / (squared * squared);
            sum.x[i] -= x * slope;
            sum.y[i] -= y * slope;
            sum.z[i] -= z * slope;
        }
    }
    return sum;
}

template <size_t count>
PointLanes<count> Gradient(const MetaballField& field, const PointLanes<count>& points) {
    constexpr float step = 0.001f;
    if (field.tubes.empty()) {
        return GradientOfBalls(field, points);
    }
    PointLanes<count> gradient;
    for (const auto axis : {&PointLanes<count>::x, &PointLanes<count>::y, &PointLanes<count>::z}) {
        PointLanes<count> before = points, after = points;
        for (size_t i = 0; i < count; i++) {
            (before.*axis)[i] -= step;
            (after.*axis)[i] += step;
        }
        const Values<count> low = Evaluate(field, before), high = Evaluate(field, after);
        for (size_t i = 0; i < count; i++) {
            (gradient.*axis)[i] = (high[i] - low[i]) * (1 / (2 * step));
        }
    }
    return gradient;
}

template <size_t count>
PointLanes<count> Normals(const MetaballField& field, const PointLanes<count>& points) {
    PointLanes<count> normals = Gradient(field, points);
    for (size_t i = 0; i < count; i++) {
        Vec3 normal = -normals.At(i);
        Vec3Normalize(normal);
        normals.Put(i, normal);
    }
    return normals;
}

} // namespace

bool MetaballAdd(MetaballField& field, const Vec3& centre, float strength) {
    return AddSource(field.balls, {centre, strength});
}

bool MetaballSub(MetaballField& field, const Vec3& centre, float strength) {
    return MetaballAdd(field, centre, -strength);
}

bool MetaballAddTube(MetaballField& field, const Vec3& a, const Vec3& b, float strengthA,
                     float strengthB) {
    return AddSource(field.tubes, {a, b, strengthA, strengthB});
}

bool MetaballSubTube(MetaballField& field, const Vec3& a, const Vec3& b, float strengthA,
                     float strengthB) {
    return MetaballAddTube(field, a, b, -strengthA, -strengthB);
}

float EvaluateMetaballField(const MetaballField& field, const Vec3& point) {
    return Evaluate<1>(field, {{point.x}, {point.y}, {point.z}})[0];
}

MetaballValues EvaluateMetaballLanes(const MetaballField& field, const MetaballPoints& points) {
    return Evaluate(field, points);
}

Vec3 MetaballSurfaceNormal(const MetaballField& field, const Vec3& point) {
    return Normals<1>(field, {{point.x}, {point.y}, {point.z}}).At(0);
}

MetaballPoints MetaballNormalLanes(const MetaballField& field, const MetaballPoints& points) {
    return Normals(field, points);
}

MetaballBounds ComputeMetaballBounds(const MetaballField& field) {
    constexpr float bound = 100000;
    MetaballBounds box = {.min = {bound, bound, bound}, .max = {-bound, -bound, -bound}};
    const auto widen = [&](const Vec3& centre, float strength) {
        const float reach = std::abs(strength) / field.potential;
        for (const auto axis : {&Vec3::x, &Vec3::y, &Vec3::z}) {
            box.min.*axis = std::min(box.min.*axis, centre.*axis - reach);
            box.max.*axis = std::max(box.max.*axis, centre.*axis + reach);
        }
    };
    if (field.potential > 0) {
        for (const Metaball& ball : field.balls) {
            widen(ball.centre, ball.strength);
        }
        for (const MetaballTube& tube : field.tubes) {
            widen(tube.a, 2 * tube.strengthA);
            widen(tube.b, tube.strengthB);
        }
    }
    box.min = box.min - Vec3{1, 1, 1};
    box.max = box.max + Vec3{1, 1, 1};
    const auto cellOf = [size = field.cellSize](const Vec3& point) {
        return std::array{TruncateToInt(point.x / size), TruncateToInt(point.y / size),
                          TruncateToInt(point.z / size)};
    };
    if (field.cellSize > 0) {
        box.minCell = cellOf(box.min);
        box.maxCell = cellOf(box.max);
    }
    return box;
}

void FreeMetaballObject(MetaballField& field) {
    field.object = Object3D();
    field.buffer.reset();
}
