#pragma once

// A field of heights that lifts what lies over a rectangle in x and z.

#include <array>

#include "engine/math/vectors.h"

// A thread share of scripts. Rows follow z, and the heights of a row follow x.
struct QuarterGrid {
    std::array<std::array<float, 4>, 4> quarterHeights = {};
};

// The rectangle starts at `corner`; beyond it the height stays as at its border. The easing bends
// the slopes between two heights into waves; 0: they are straight.
float QuarterHeight(const QuarterGrid& grid, const Vec3& position, const Vec3& corner,
                    const Vec3& size, float easing = 0);
