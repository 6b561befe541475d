#pragma once
// Takes objects, plants and lamps out of the scene, or puts their parts in their place.
#include "engine/edit/core/edit.h"

struct DeleteOptions {
    // The nearest object becomes the current one, in the other table if this one is empty, and a
    // multiple selection ends.
    bool fromMenu = false;
    bool withTextures = false; // those that nothing else uses
};

// The selected lamp or plant in their modes, else the targets.
Outcome DeleteSelection(Edit& edit, const DeleteOptions& options);

// The current plant's meshes become world objects.
Outcome DetachLeaves(Edit& edit);

// An object for each connected part of the current one. The parts are marked. What is in one piece
// stays as it is, here and below.
Outcome DetachAllClose(Edit& edit);
// The same for all targets, and the parts are the multiple selection.
Outcome DissociateObjectToElements(Edit& edit);

// Up to four for each target, by the quarters of its box as seen from above; flat regions stay
// whole. They are the multiple selection.
Outcome SplitIntoQuarters(Edit& edit);

// Pushes marked objects apart whose faces lie in one plane, where they would flicker.
Outcome DissociateCoplanars(Edit& edit);
