#pragma once

// From the middle of a tetrahedron to its faces, in the order of the patches of PointLightWarp.
// They are not of unit length.

#include <array>

#include "engine/math/vectors.h"

constexpr std::array<Vec3, 4> tetraDirections = {{{-1.0f / 6, -0.125f, 0.28867513f},
                                                  {-1.0f / 6, -0.125f, -0.28867513f},
                                                  {1.0f / 3, -0.125f, 0},
                                                  {0, 0.375f, 0}}};
