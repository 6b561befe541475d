#pragma once

// For asserts: whether directions and orientations are normalised.

#include <cmath>

#include "engine/math/vectors.h"

// So are zeros and NaN, which shapes without a direction and speeds without bounds give.
inline bool HasUnitLength(const Quat& q) {
    constexpr float tolerance = 0.01f;
    const float square = q.w * q.w + q.x * q.x + q.y * q.y + q.z * q.z;
    return !(square > tolerance * tolerance && std::fabs(square - 1) > tolerance);
}

inline bool HasUnitLength(const Vec3& v) {
    return HasUnitLength(Quat{0, v.x, v.y, v.z});
}
