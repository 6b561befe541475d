#pragma once

// Covers the current object with copies of a small one: of a bank's object, or of strands of fur.

#include <array>

#include "engine/edit/core/edit.h"

enum class CopyStance {
    AlongGround, // upright on slopes, too
    Upright,
    Instances // objects of their own that share the first one's mesh
};

struct ScatterBankOptions {
    int bank = 0; // from 0
    CopyStance stance = CopyStance::AlongGround;
    int density = 100;
    int partition = 0; // how often the copies are divided into quarters
    int force = 100;   // another value, another arrangement
    bool isThinUnderObjects = true;
    bool standsOnBase = false; // by its lowest point instead of its origin
    // Kept with the line only: copies have the size of the bank's object.
    std::array<int, 2> sizePercent = {100, 100};
};
// Thin: hardly any stand under added objects.
Outcome ScatterBankObject(Edit& edit, const ScatterBankOptions& options);

struct FurOptions {
    Vec3 direction = {0, 0, 1}; // that the strands lean to
    int texture = 0;
    std::array<int, 2> percent = {100, 100}; // kept with the line only
    int density = 100;
    std::array<int, 2> size = {100, 100}; // of a strand, in thousandths of the ground's radius
    bool hasFourAxes = false;             // an object for each of four directions
};
Outcome GenerateOrientedFur(Edit& edit, const FurOptions& options);

// A field of the bank's objects, side by side, dropped onto the current object from above. One new
// added object.
Outcome GenerateQuickOverdose(Edit& edit, int bank);
