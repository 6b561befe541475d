#pragma once

// The band between one loop and two, like the fork of a tree.

#include "engine/geometry/junction_band.h"

// Fills the empty band between its first loop and the two others. False: it would run through an
// object where the two loops come closest, or it stays empty.
[[nodiscard]] bool FillBranchingBand(JunctionBand& band);
