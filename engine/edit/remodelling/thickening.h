#pragma once

// Pulls new surface out of the current object: extrusions and thickness.

#include "engine/edit/core/edit.h"

// Takes the selected faces, and vertices are what is selected afterwards: moving them shows the
// walls. A line needs no selection.
Outcome ExtrudeSelectedFaces(Edit& edit, bool fromMenu);
Outcome ExtrudeSelectedVertices(Edit& edit);

// Makes a body of an open surface, as thick as its shortest edge is long, times the factor.
Outcome AddThicknessToObject(Edit& edit, float factor);

struct ThicknessOptions {
    int axis = 0;
    bool alongAxis = false; // distances across it don't count
    bool atBorder = false;  // the middle stays flat
};
Outcome ThickenAlongAxis(Edit& edit, const ThicknessOptions& options);
