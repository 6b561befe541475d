#pragma once

// For asserts: whether directions and orientations are normalised.

#include <cmath>

#include "engine/math/vectors.h"

// So are (0, 0, 0) and NaN, which shapes without a direction give.
inline bool HasUnitLength(const Vec3& v) {
    constexpr float tolerance = 0.01f;
    const float square = Vec3LengthSquared(v);
    return !(square > tolerance * tolerance && std::fabs(square - 1) > tolerance);
}

inline bool HasUnitLength(const Quat& q) {
    constexpr float tolerance = 0.01f;
    return !(std::fabs(q.w * q.w + q.x * q.x + q.y * q.y + q.z * q.z - 1) > tolerance);
}
