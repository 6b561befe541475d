#pragma once

// Euler angles as scripts pass them: in a vector.

#include "engine/math/vectors.h"

enum class AngleUnit { Degrees, Radians };

inline Mat4 RotationOfEulers(const Vec3& angles, AngleUnit unit = AngleUnit::Degrees,
                             Mat4 before = {}) {
    (unit == AngleUnit::Degrees ? Mat4RotateEulerDegreesVec : Mat4RotateEulerRadiansVec)(before,
                                                                                         angles);
    return before;
}

inline Vec3 EulersOfRotation(const Mat4& rotation, AngleUnit unit = AngleUnit::Degrees) {
    Vec3 angles;
    (unit == AngleUnit::Degrees ? Mat4ToEulerDegrees : Mat4ToEulerRadians)(rotation, angles.x,
                                                                           angles.y, angles.z);
    return angles;
}
