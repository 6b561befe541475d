#pragma once

// Moves or scales things a little and at random, so that rows of them look less even.

#include "engine/edit/core/edit.h"

struct ScatterOptions {
    int axis = -1; // 0 to 2; -1: where the faces look to, or the shortest side of marked objects
    bool scales = false;
    float amount = 0;       // a tenth of the largest change; see the next line
    bool isRelative = true; // to the object's shortest side
};
// The marked objects, or else the connected parts of the current one.
Outcome ScatterObjects(Edit& edit, const ScatterOptions& options);

// The marked objects get the world's axes and origin; outside a multiple selection the vertices of
// the current one come onto a grid (SnapMeshToEdgeGrid).
Outcome SetToCalculated(Edit& edit);
