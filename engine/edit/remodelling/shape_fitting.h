#pragma once

// Gives the current object the shape of a tile, a cylinder or a box. All refuse in a multiple
// selection.

#include "engine/edit/core/edit.h"
#include "engine/modeller/deforming/cylindrical_warp.h"

// So that copies of a terrain fit side by side.
enum class TileFit {
    MeanHeights,    // of opposite borders
    StraightBorder, // moved onto a rectangle
    KeptBorder      // only heights, and one side follows the other
};
Outcome FitTileBorders(Edit& edit, TileFit fit);

Outcome WarpAroundCylinder(Edit& edit, const WarpOptions& options);

// Puts one box in the place of the selected faces: upright, or the way they lie.
Outcome ReplaceFacesByBox(Edit& edit, bool isOriented);
