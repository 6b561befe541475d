#pragma once

// Fits scans onto each other. All of it is long work; an object that can't be fitted stays where it
// is, and the user is told.

#include "engine/edit/core/edit.h"

// Moves the current object onto the second one.
enum class ObjectFit {
    Orientation, // turns and shifts it
    Translation,
    Frustum,
    Colours, // shifts either one, and turns the current one as the second
};
// While faces are selected, the first two go by these alone.
struct ObjectFitRequest {
    ObjectFit fit = ObjectFit::Orientation;
    bool onlySelectedFaces = false;
};
Outcome FitToSecondObject(Edit& edit, const ObjectFitRequest& request);

// ---- Sequences: the marked world objects, in the order of their numbers

// Each object but the last takes the place of the next one, and is shifted onto it.
Outcome FitSequentialTranslate(Edit& edit);
Outcome FitSequentialColourTranslate(Edit& edit);

// Brings the scans closer to each other, in a common space. Then each one loses the faces that the
// one before it covers, and its borders are pulled onto that.
Outcome FitSequentialPointClouds(Edit& edit);
