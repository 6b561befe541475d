#pragma once

// The cleaning functions of the menus, for meshes that cutting or importing left in a bad state.

#include "engine/edit/core/edit.h"

// Welds and cleans the targets as if they were this many times smaller.
Outcome EpurateObjects(Edit& edit, int scale);

// Takes out faces without area and folded ones, and deletes world objects of which nothing is left.
// A line takes all world objects; the menu the targets, more thoroughly.
Outcome EliminateDegeneratedFaces(Edit& edit, bool fromMenu);

// Takes out vertices whose positions are no numbers, with their faces, and mends places and maps.
// Its message says if there were any.
Outcome CleanInvalidVertices(Edit& edit, const std::vector<ObjectRef>& objects);
Outcome CleanInvalidVerticesOfAll(Edit& edit);

// Faces that repeat others.
Outcome CleanBuggyFacesOfSelection(Edit& edit);

// Faces back to back with others, and crossing ones. Outside a multiple selection.
Outcome RemoveDegenerateFaceArtefacts(Edit& edit);

// Of the current object: the menu drops vertices that no face uses; a line also welds, and merges
// flat parts.
Outcome RebuildObject(Edit& edit, bool fromMenu);
