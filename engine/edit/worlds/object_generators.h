#pragma once

// Many copies of one object: of a bank's or, with the bank -1, of the current one, which the copies
// replace. They are world objects. The same options give the same copies.

#include "engine/edit/core/edit.h"

struct FractalOptions {
    int depth = 3;
    int branches = 10; // of each copy
    int percent = 66;  // size of a copy, by that of the one it grows from
    int seed = 0;
    bool isWide = false; // twice as far apart
    int bank = -1;
};
Outcome GenerateFractal(Edit& edit, const FractalOptions& options);

struct ObjectGridOptions {
    int x = 4, y = 4, z = 4; // copies to each side of the middle one
    int percent = 50;        // the gaps, by the object's size
    int bank = -1;
};
Outcome GenerateGrid(Edit& edit, const ObjectGridOptions& options);

constexpr int maximumPopulatedCount = 10;
struct PopulatedOptions {
    int scale = 66;   // the gaps between places, in percent of the object's radius
    int count = 8;    // places along each axis
    int density = 10; // percent of the places that get a copy
    int seed = 0;
    int bank = -1;
};
Outcome GeneratePopulated(Edit& edit, const PopulatedOptions& options);

// What lines and dialogs took last: a share of the workbench.
struct LastGenerators {
    FractalOptions fractal;
    PopulatedOptions populated;
};

struct ShapedOptions {
    int bank = -1;
    int percent = 50;    // the gaps, by the object's radius
    int orientation = 0; // 1 to 3: its x, y or z axis lies across the path
};
// Along the shape path.
Outcome GenerateShaped(Edit& edit, const ShapedOptions& options);

// Added objects: one at each point of the shape path but the last, turned towards the next. They
// are the multiple selection.
Outcome PlaceSampledCopies(Edit& edit, int bank);
