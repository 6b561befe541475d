#pragma once

#include "engine/math/vectors.h"

// Of all Euler angles (degrees) that give the rotation, those nearest to others: from key to key,
// angles are blended, not rotations.
Vec3 EulerDegreesNear(const Mat4& rotation, const Vec3& near);
