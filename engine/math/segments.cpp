#include "engine/math/segments.h"

Vec3 NearestOnTriangle(const Vec3& point, const std::array<Vec3, 3>& corners) {
    const auto& [a, b, c] = corners;
    const Vec3 normal = Cross(b - a, c - a);
    const auto isWithin = [&](const Vec3& from, const Vec3& to) {
        return Vec3Dot(Cross(to - from, point - from), normal) > 0;
    };
    if (isWithin(a, b) && isWithin(b, c) && isWithin(c, a)) {
        return point - normal * (Vec3Dot(point - a, normal) / Vec3LengthSquared(normal));
    }
    return std::ranges::min(std::array{NearestOnSegment(point, a, b), NearestOnSegment(point, b, c),
                                       NearestOnSegment(point, c, a)},
                            {}, [&](const Vec3& place) { return Vec3Length(point - place); });
}
