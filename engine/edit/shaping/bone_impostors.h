#pragma once

// A light stand-in for a figure, which still moves with its bones: crossed cards around what each
// bone drives, with a picture of the figure.

#include "engine/edit/core/edit.h"

struct BoneImpostorOptions {
    int size = 512;              // pixels of the picture
    bool takesBonesSeen = false; // each corner follows the bone that is seen at it, not the card's
};
// Of the current world object, which has bones, or of all marked ones together on its bones. A new
// world object with bones of its own.
Outcome CreateBonesStarImpostor(Edit& edit, const BoneImpostorOptions& options);
