#pragma once

// Shells of equal cubes, for finding ways and for simple collisions.

#include "engine/edit/core/edit.h"

struct VoxelNavOptions {
    int cells = 8;             // along the shortest side
    bool isHorizontal = false; // else the cubes lie the way the object does
    // The hull of the cells that the object leaves free. The horizontal kind is nearly closed, and
    // has the object's own shell inside.
    bool isInverted = false;
};
// One around all selected objects, as a new object of their kind.
Outcome CreateVoxelNavMesh(Edit& edit, const VoxelNavOptions& options);
