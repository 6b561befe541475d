#pragma once

#include "engine/math/vectors.h"

// Of all Euler angles (degrees) that give the same rotation, those nearest to others: from key to
// key, angles are blended, not rotations, and users add to them: 30 more than (0, 120, 0) is
// another turn than 30 more than (180, 60, 180).

// The order of the axes is x, y, z or z, y, x.
Vec3 SameAnglesNear(const Vec3& degrees, const Vec3& near);
Vec3 EulerDegreesNear(const Mat4& rotation, const Vec3& near);
