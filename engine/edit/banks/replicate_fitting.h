#pragma once

// Rebuilds objects out of copies of the replicate and the three before it.

#include "engine/edit/core/edit.h"

struct ReplicateFit {
    int factor = 1;         // 1 to 3: how many pieces stand where one replicate would
    bool keepsSizes = true; // longer replicates cover more cells; else each fills what it gets
};
// Covers the surface of the current object, which stays, with selected added objects.
Outcome FitReplicates(Edit& edit, const ReplicateFit& options);
