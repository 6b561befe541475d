#pragma once
// Turns and scales each connected part of an object by itself, such as the tufts of a fur. With
// faces selected, only their parts. In a multiple selection each marked object is one part.
#include "engine/edit/core/edit.h"

// What of a part stays in its place.
enum class PartCentre {
    Middle,
    MapTop,  // the vertices at the upper end of its map
    FurRoot, // the lower end of its longest side
    Corners, // the middle of its faces' corners
    Lower,
    Upper
};

struct PartScaling {
    float factor = 1;
    PartCentre centre = PartCentre::Middle;
    bool isRandom = false; // each part gets another one from half of the factor to all of it
};
Outcome ScaleObjectsInside(Edit& edit, const PartScaling& scaling);

// About y, each by half of the angle to all of it.
Outcome RotateObjectsInside(Edit& edit, float degrees);
// Turns each vertex so that its normal becomes level.
Outcome LevelObjectsInside(Edit& edit);

// Turns the marked objects about y, each by half of the angle to all of it.
Outcome RotateMarkedObjects(Edit& edit, float degrees);
