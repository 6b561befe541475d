#pragma once

// What the pieces of a face take from it.

#include <array>

#include "engine/mesh/object3d.h"

// A face with the textures, numbers and maps of another; its corners are left to the caller.
ObjectFace MakeFaceLike(const ObjectFace& source);

// Where a point lies between the corners of a triangle: the weights that blend them to it.
std::array<float, 3> FindShares(const std::array<Vec3, 3>& corners, const Vec3& point);
// The same in the whole plane of the triangle: below 0 beyond an edge. A third each without area.
std::array<float, 3> FindSharesInPlane(const std::array<Vec3, 3>& corners, const Vec3& point);

template <typename T>
T Blend(const std::array<T, 3>& values, const std::array<float, 3>& shares) {
    return values[0] * shares[0] + values[1] * shares[1] + values[2] * shares[2];
}
