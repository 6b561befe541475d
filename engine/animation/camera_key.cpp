#include "engine/animation/camera_key.h"

#include <cmath>

Vec3 ComputeOrbitOffset(const OrbitAngles& orbit) {
    constexpr float radiansPerUnit = 0.0015339808f;
    const float yaw = static_cast<float>(orbit.yaw) * radiansPerUnit;
    const float pitch = static_cast<float>(orbit.pitch) * radiansPerUnit;
    return Vec3{std::sin(yaw) * std::cos(pitch), std::sin(pitch), std::cos(yaw) * std::cos(pitch)} *
           orbit.distance;
}

CameraKey CameraOnStartOrbit() {
    return {ComputeOrbitOffset(startOrbit), {}, {}, startOrbit.distance};
}
