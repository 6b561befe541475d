#pragma once

#include "engine/math/vectors.h"

// Of all Euler angles (degrees) that give the same rotation, those nearest to others: from key to
// key, angles are blended, not rotations. The order of the axes is x, y, z or z, y, x.
Vec3 SameAnglesNear(const Vec3& degrees, const Vec3& near);
Vec3 EulerDegreesNear(const Mat4& rotation, const Vec3& near);
