#pragma once

// From where a scan was seen: a pyramid that looks at it against its mean normal.

#include <array>

#include "engine/math/vectors.h"

struct Object3D;

// In the world: the eye, and the four corners of the base, which lies a little behind the middle.
// The scale widens the base. An object without faces gives five equal points.
std::array<Vec3, 5> ObjectViewFrustum(const Object3D& object, float scale = 1);

// False: all corners lie outside one of the four sides.
bool IsFaceInFrustum(const std::array<Vec3, 3>& corners, const std::array<Vec3, 5>& frustum);
