#pragma once

// Which faces of two surfaces lie so close that they may cross.

#include <vector>

#include "engine/geometry/surface.h"

struct FacePair {
    int face, cutterFace;
};

// Pairs that come within about the margin of each other, in the order of the surface's faces.
std::vector<FacePair> FindClosePairs(const Surface& surface, const Surface& cutter, float margin);
