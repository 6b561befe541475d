#pragma once

// Dresses the flat regions of an object with copies of the replicate, which fold over their rims.

#include "engine/edit/core/edit.h"

struct PatchOptions {
    bool mirrors = false;  // each patch is the replicate or a mirrored copy, by chance
    int spreadDegrees = 0; // and turned by up to half of this
    bool onPoint = false;  // its origin lies on the surface; else it stands there
    int cutMode = 0;       // of the panel "Modes"; 2 and 3 flatten the foot
};

// Regions of the current object's selected faces, or of all. The patches are added objects; with
// PlacingSettings::groupToSingle those of a region are one. The selection stays.
Outcome PatchFaceRegions(Edit& edit, const PatchOptions& options);
