#include "engine/math/near_angles.h"

#include <cmath>

namespace {

// Hundreds of whole turns are dropped: they would leave a float no room for small steps. What is no
// number counts as 0.
float WithoutManyTurns(float degrees) {
    constexpr float mostDegrees = 1e5f;
    if (!std::isfinite(degrees)) {
        return 0;
    }
    return std::abs(degrees) < mostDegrees ? degrees : std::remainder(degrees, 360.0f);
}

} // namespace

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
    const Vec3 start = {WithoutManyTurns(near.x), WithoutManyTurns(near.y),
                        WithoutManyTurns(near.z)};
    // At a pole x and z turn about one axis. Without start's x, which comes first, x is 0 there.
    Mat4 back, rest;
    Mat4RotateEulerDegrees(back, -start.x, 0, 0);
    Mat4Multiply(rest, back, rotation);
    Vec3 degrees;
    Mat4ToEulerDegrees(rest, degrees.x, degrees.y, degrees.z);
    degrees.x += start.x;
    return SameAnglesNear(degrees, start);
}
