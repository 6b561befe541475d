#pragma once

// A coordinate by the number of its axis: 0 x, 1 y, 2 z.

#include "engine/math/vectors.h"

inline float& AxisValue(Vec3& v, int axis) {
    return axis == 0 ? v.x : axis == 1 ? v.y : v.z;
}
inline float AxisValue(const Vec3& v, int axis) {
    return axis == 0 ? v.x : axis == 1 ? v.y : v.z;
}
