#include "engine/runtime/volumes/metaball_field.h"

#include <algorithm>
#include <cmath>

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

float SquaredDistance(const Vec3& a, const Vec3& b) {
    const Vec3 way = a - b;
    return std::max(way.x * way.x + way.y * way.y + way.z * way.z, nearestSquared);
}

// By the nearest point of the tube.
float FieldOfTube(const MetaballTube& tube, const Vec3& point) {
    const Vec3 along = tube.b - tube.a, from = point - tube.a;
    const float reach = from.x * along.x + from.y * along.y + from.z * along.z;
    const float t = std::clamp(reach / SquaredDistance(tube.a, tube.b), 0.0f, 1.0f);
    const float strength = tube.strengthA + t * (tube.strengthB - tube.strengthA);
    return strength / SquaredDistance(from, along * t);
}

Vec3 Gradient(const MetaballField& field, const Vec3& point) {
    constexpr float step = 0.001f;
    if (!field.tubes.empty()) {
        const auto change = [&](const Vec3& way) {
            return EvaluateMetaballField(field, point + way) -
                   EvaluateMetaballField(field, point - way);
        };
        return Vec3{change({step, 0, 0}), change({0, step, 0}), change({0, 0, step})} *
               (1 / (2 * step));
    }
    Vec3 sum;
    for (const Metaball& ball : field.balls) {
        const float squared = SquaredDistance(point, ball.centre);
        sum = sum - (point - ball.centre) * (2 * ball.strength / (squared * squared));
    }
    return sum;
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
    float sum = 0;
    for (const Metaball& ball : field.balls) {
        sum += ball.strength / SquaredDistance(point, ball.centre);
    }
    for (const MetaballTube& tube : field.tubes) {
        sum += FieldOfTube(tube, point);
    }
    return sum;
}

Vec3 MetaballSurfaceNormal(const MetaballField& field, const Vec3& point) {
    Vec3 normal = -Gradient(field, point);
    Vec3Normalize(normal);
    return normal;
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
