#pragma once

// Boxes by which the last operation went. The view shows them until the next command.

#include <vector>

#include "engine/edit/core/targets.h"
#include "engine/mesh/prop.h"

// A share of the workbench.
struct ShownBoxes {
    ObjectRef object;                    // in whose space they are
    std::vector<BoundingTreeNode> boxes; // the whole one first, and then its parts
};
