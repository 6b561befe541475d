#include "engine/runtime/particles/point_sources.h"

#include <cmath>

float FieldPotential(std::span<const FieldSource> sources, const Vec3& point) {
    float sum = 0;
    for (const FieldSource& source : sources) {
        const float distance = Vec3Length(point - source.position);
        sum += distance > 0 ? source.weight / distance : 0;
    }
    return sum;
}

Vec3 FieldDirection(std::span<const FieldSource> sources, const Vec3& point) {
    Vec3 sum;
    for (const FieldSource& source : sources) {
        const Vec3 way = point - source.position;
        const float squared = Vec3Dot(way, way);
        if (const float factor = 2 * source.weight / (squared * squared); std::isfinite(factor)) {
            sum = sum + way * factor;
        }
    }
    // Far from the sources the sum is far below the tolerance of Vec3Normalize.
    const float length = std::hypot(sum.x, sum.y, sum.z);
    return length > 0 ? Vec3{sum.x / length, sum.y / length, sum.z / length} : Vec3{};
}
