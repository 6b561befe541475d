#pragma once

// Which point of a line or a triangle is nearest.

#include <algorithm>
#include <array>

#include "engine/math/vectors.h"

inline Vec3 NearestOnSegment(const Vec3& point, const Vec3& from, const Vec3& to) {
    const Vec3 way = to - from;
    const float square = Vec3LengthSquared(way);
    const float along =
        square > 0 ? std::clamp(Vec3Dot(point - from, way) / square, 0.0f, 1.0f) : 0;
    return from + way * along;
}

inline float DistanceToSegment(const Vec3& point, const Vec3& from, const Vec3& to) {
    return Vec3Length(point - NearestOnSegment(point, from, to));
}

// Its corners may lie on one line, or all in one place.
Vec3 NearestOnTriangle(const Vec3& point, const std::array<Vec3, 3>& corners);
