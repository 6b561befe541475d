#pragma once

// Lining objects up with each other, and the keys of one with its ground.

#include "engine/edit/core/edit.h"

struct AlignOptions {
    int axis = 0;         // 0 to 2: x, y, z
    bool largest = false; // the sides with the largest coordinate meet, not those with the smallest
};

// Moves the second object until its side lies in one plane with that of the current one, along an
// axis of the world. A world object keeps its position: its vertices, keys and bones move.
Outcome AlignSecondObject(Edit& edit, const AlignOptions& options);

// Shifts each key of the current world object so that the vertex that is lowest in the first key
// stays in its place.
Outcome AlignKeysOnGround(Edit& edit);
