#pragma once

// Which parts of a surface lie behind the cutter that it crosses.

#include "engine/geometry/compared_surfaces.h"
#include "engine/geometry/surface_crossing.h"

// The winding number of each place of the surface: how often it lies behind the cutter. Needs the
// seams of the crossing and all points where edges go behind the cutter or come out.
PackedArray<int> CountTimesBehind(ComparedSurfaces& compared, const SurfaceCrossing& crossing);
