#pragma once

// The camera as animation keys hold it, and the orbit that an editor's camera moves on.

#include "engine/math/vectors.h"

struct CameraKey {
    Vec3 eye, target;
    Vec3 decal;     // from the object that the editor looks at to the target
    float zoom = 0; // distance of the orbit
    bool operator==(const CameraKey&) const = default;
};

struct OrbitAngles {
    int yaw = 0, pitch = 0; // in 4,096ths of a turn
    float distance = 0;
    bool operator==(const OrbitAngles&) const = default;
};

// From the target to the eye.
Vec3 ComputeOrbitOffset(const OrbitAngles& orbit);

// Where the editor's camera stands after the animation was reset: it looks at the origin.
constexpr OrbitAngles startOrbit = {512, -128, 15};
CameraKey CameraOnStartOrbit();
