#pragma once

// The field around weighted points, in which scripts let particles swirl. At its own place a point
// adds nothing.

#include <span>

#include "engine/math/vectors.h"

constexpr int maximumFieldSources = 64;

struct FieldSource {
    Vec3 position;
    float weight = 0;
};

// The sum of weight / distance.
float FieldPotential(std::span<const FieldSource> sources, const Vec3& point);

// Away from the sources, of unit length; zeros where they cancel each other.
Vec3 FieldDirection(std::span<const FieldSource> sources, const Vec3& point);
