#pragma once

// What looks at the colours that faces show.

#include "engine/edit/core/edit.h"

struct ColourSelection {
    bool sameNormals = false; // only faces that look about where the selected ones do
    bool allFaces = false;    // also where they don't connect to the selected ones
    bool partial = false;     // takes colours that differ more
};
// The current object's faces whose texture, and that of their neighbours, has a colour of those of
// the selected faces join them.
Outcome SelectFacesFromColour(Edit& edit, const ColourSelection& options);

// Points of the current cloud that are darker than this part of white.
Outcome SelectPointsUnderIntensity(Edit& edit, float intensity);
