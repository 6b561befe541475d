#pragma once

// Joins the vertices of objects that lie at one place. Objects with vertex keys stay as they are.

#include "engine/edit/core/edit.h"

// They differ in how far apart the map coordinates may be.
enum class Linearity { Linear, Approx, Mesh, Large, Larger };

struct LinearizeOptions {
    Linearity kind = Linearity::Linear;
    bool fromMenu = false;   // in face mode only the selected faces
    bool joinsNear = false;  // also vertices nearly as far apart as the shortest edge is long
    bool widensMaps = false; // ten times farther apart on the map
};
Outcome LinearizeObjects(Edit& edit, const LinearizeOptions& options);
