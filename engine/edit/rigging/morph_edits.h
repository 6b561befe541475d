#pragma once

// Vertex keys of objects: made, taken, and turned into bones.

#include "engine/edit/core/edit.h"

// The current object takes the shape of this key.
Outcome TakeVertexKey(Edit& edit, int key);
// That of the key so many keys further, up to the first or last one.
Outcome StepVertexKey(Edit& edit, int step);

// The current world object gets a bone for each part that keeps its shape in all keys. Long work.
Outcome MakeBonesOfMorph(Edit& edit);

// Keys for plants that sway, for the targets without keys. The first one is the shape at rest.
enum class SwayKind {
    Hazard,      // each leaf swings about its largest y
    Wind,        // the whole object bends, farther towards its smallest y
    UnphasedWind // the same, and not everywhere at the same time
};
struct SwayOptions {
    SwayKind kind = SwayKind::Wind;
    int poseCount = 2;
    int alteration = 20; // degrees, or hundredths of a unit for leaves
};
Outcome MakeSwayKeys(Edit& edit, const SwayOptions& options);
