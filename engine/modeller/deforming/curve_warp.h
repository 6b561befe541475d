#pragma once

// Bends an object along a closed line of points. An axis of the object is laid along the line, from
// its first point all the way round; each of the line's pieces carries a slice of the object.

#include <span>

#include "engine/math/vectors.h"

struct Object3D;

// Axis 0 to 2: x, y, z. False: the line has no length, and the object stays as it is.
bool WarpAlongCurve(Object3D& object, std::span<const Vec3> points, int axis);
