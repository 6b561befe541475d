#pragma once

// Covers the current ground with blades: upright pictures of one texture.

#include "engine/edit/core/edit.h"

struct GrassOptions {
    int texture = 0;
    int widthPercent = 100, heightPercent = 100;
    int density = 100;
    int partition = 0;               // how often the field is divided into quarters
    bool sideX = true, sideZ = true; // one picture for each; with both they cross
    int force = 100;                 // another value, another field; in thousandths under objects
    bool isThinUnderObjects = true;  // only some, by `force`, grow under added objects
};

// The same options on the same scene always give the same blades.
Outcome GenerateGrassBlades(Edit& edit, const GrassOptions& options);
