#pragma once

// The surface on which any function of space has a certain value.

#include <functional>
#include <memory>
#include <span>

#include "engine/math/vectors.h"

struct Object3D;

constexpr int maximumImplicitFaces = 4'000'000;

struct ImplicitSurfaceBuilder {
    Vec3 lowerCorner, upperCorner; // of the box, whose whole cells are sampled
    float cellSize = 1;
    float isoLevel = 0;
    // Computes the values at many points, in any order. False: give up.
    std::function<bool(std::span<const Vec3> points, std::span<float> values)> surfaceFunction;
};

// An object named "Surfaces" that stands at its mean vertex. Its normals point to lower values.
// Null: the function gave up, or there are too many faces.
std::unique_ptr<Object3D> BuildImplicitSurface(const ImplicitSurfaceBuilder& builder);
