#pragma once

// Other textures for objects whose shape stays.

#include "engine/edit/core/edit.h"

struct CombineOptions {
    int texture = -1;          // that the object's colours are painted over, in a copy
    bool isCylinder = false;   // the object is mapped around its upright axis, else from above
    bool byBrightness = false; // the colours become as bright as the texture, else both are mixed
};
// The current object, outside a multiple selection.
Outcome CombineWithTexture(Edit& edit, const CombineOptions& options);

// Orders the faces by their textures, and gives those of each texture vertices of their own.
Outcome RegroupByTextures(Edit& edit);
