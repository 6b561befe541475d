#pragma once

// Which points lie at the same place, for normals that are shared across seams.

#include <span>

#include "engine/math/vectors.h"
#include "engine/mesh/item_groups.h"

struct SharedPlaces {
    PackedArray<int> placeOf; // the first point at exactly the same position; -1: takes no part
    // By place the others that lie a little apart but still match; without items when no place has
    // any.
    GroupedNumbers near;
};

// Points match when their scope is the same and not negative, they lie in the same step of a grid
// of 1024 steps over the box of all points, and less than the root of TINY_EPSILON apart.
SharedPlaces FindSharedPlaces(std::span<const Vec3> positions, std::span<const int> scopes);
