#pragma once

// Cuts that need no closed volumes.

#include "engine/edit/core/edit.h"
#include "engine/modeller/cutting/object_cutters.h"

// The current object loses what lies in the second one, but only near the faces that cross; with
// `twice` the second one is cut by the first, too.
Outcome CutLocally(Edit& edit, bool twice);

// Of two faces of the current object that pass through each other the later one goes.
Outcome RemoveRedundantFaces(Edit& edit);

// Makes nine added objects of the current world object, which stays.
Outcome CutIntoTiles(Edit& edit, const GridCutSizes& sizes);
