#pragma once

// The tables of clones that scripts have put aside.

#include <array>
#include <vector>

#include "engine/scene/clone.h"

// A session share: banks outlast the game.
struct CloneBanks {
    std::array<std::vector<Clone>, 64> cloneBanks;
};
