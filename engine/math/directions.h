#pragma once

// Directions and planes whose normal has unit length. What has no direction gets zeros.

#include "engine/math/vectors.h"

inline Vec3 DirectionBetween(const Vec3& from, const Vec3& to) {
    Vec3 direction = to - from;
    Vec3Normalize(direction);
    return direction;
}

inline Vec4 NormalizedPlane(const Vec4& plane) {
    const float length = Vec3Length({plane.x, plane.y, plane.z});
    const float scale = length > 0 ? 1 / length : 0;
    return {plane.x * scale, plane.y * scale, plane.z * scale, plane.w * scale};
}
