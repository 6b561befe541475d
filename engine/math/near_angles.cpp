#include "engine/math/near_angles.h"

#include <cmath>

Vec3 EulerDegreesNear(const Mat4& rotation, const Vec3& near) {
    Vec3 angles;
    Mat4ToEulerDegrees(rotation, angles.x, angles.y, angles.z);
    const auto stepTo = [&](const Vec3& to) {
        const Vec3 step = to - near;
        return Vec3{std::remainder(step.x, 360.0f), std::remainder(step.y, 360.0f),
                    std::remainder(step.z, 360.0f)};
    };
    const Vec3 first = stepTo(angles);
    const Vec3 second = stepTo({angles.x + 180, 180 - angles.y, angles.z + 180});
    return near + (Vec3LengthSquared(first) <= Vec3LengthSquared(second) ? first : second);
}
