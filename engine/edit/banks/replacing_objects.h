#pragma once

// Puts copies of a bank's object, or of the replicate, in the place of whole objects.

#include "engine/edit/objects/bank_objects.h"

enum class ReplaceHeight {
    Same,   // of the origins
    Top,    // the highest points meet
    Bottom, // the lowest points
};

// Each target keeps its name, place, kind and group.
Outcome ReplaceObjects(Edit& edit, Stock stock, ReplaceHeight height = ReplaceHeight::Same);

// World objects side by side, about as many as cover the current one from above, in its place.
Outcome ReplaceByBankGrid(Edit& edit);
