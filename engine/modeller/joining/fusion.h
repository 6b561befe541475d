#pragma once

// Joins two bodies that overlap into one surface: where they touch, both lose their faces, and a
// band of new ones leads from one to the other.

#include <memory>

#include "engine/mesh/object3d.h"
#include "platform/jobs/jobs.h"

enum class FusionFailure {
    None,
    Insufficient, // all faces of one object touch the other or lie in it
    TooNear,      // most of one object would go
    NoJunction,   // no band fits between the borders, or the operation was cancelled
};

struct Fusion {
    FusionFailure failure = FusionFailure::NoJunction;
    // What is left of the objects, in their places, and the band in the world.
    std::unique_ptr<Object3D> first, second, junction;
};

// Both with their normals inward, and so are the results. Large faces of the second object are
// divided to fit those of the first. `refines`: what is left gets fewer faces where it is flat.
Fusion FuseObjects(const Object3D& first, const Object3D& second, bool refines,
                   const JobControl* control = nullptr);
