#include "engine/math/near_angles.h"

#include <cmath>

Vec3 SameAnglesNear(const Vec3& degrees, const Vec3& near) {
    const auto stepTo = [&](const Vec3& to) {
        const Vec3 step = to - near;
        return Vec3{std::remainder(step.x, 360.0f), std::remainder(step.y, 360.0f),
                    std::remainder(step.z, 360.0f)};
    };
    const Vec3 first = stepTo(degrees);
    const Vec3 second = stepTo({degrees.x + 180, 180 - degrees.y, degrees.z + 180});
    return near + (Vec3LengthSquared(first) <= Vec3LengthSquared(second) ? first : second);
}

Vec3 EulerDegreesNear(const Mat4& rotation, const Vec3& near) {
    Vec3 degrees;
    Mat4ToEulerDegrees(rotation, degrees.x, degrees.y, degrees.z);
    return SameAnglesNear(degrees, near);
}
