#pragma once

// A point against all sides of a box at once. Among scattered objects no processor can guess a
// branch for each side, and each wrong guess costs more than the whole of this.

#include "engine/math/float4.h"

constexpr int axisY = 2, allAxes = 7; // x is 1, and z 4

inline Float4 LanesOf(const Vec3& v) {
    return Float4{v.x, v.y, v.z, 0};
}

// The axes along which the point lies strictly between the two corners.
inline int AxesInside(Float4 point, Float4 lower, Float4 upper) {
    return allAxes &
           _mm_movemask_ps(_mm_and_ps(_mm_cmpgt_ps(point, lower), _mm_cmplt_ps(point, upper)));
}
