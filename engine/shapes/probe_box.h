#pragma once

// A box that shows the six pictures of an environment to who stands in it.

#include <array>
#include <memory>

#include "engine/math/vectors.h"

struct Object3D;

// The corners of its sides, from -1 to 1, which have the corners of the picture in this order:
// upper left, upper right, lower right, lower left. Side i has the faces 2i and 2i + 1.
using ProbeSide = std::array<Vec3, 4>;
extern const std::array<ProbeSide, 6> probeSides;

std::unique_ptr<Object3D> CreateProbeBox(float sizeX, float sizeY, float sizeZ);
