#pragma once

// Boxes in a light's view (see bsp_solid.h): what doesn't overlap there can't shade each other.

#include "engine/geometry/bsp_solid.h"

// What lies between the points.
PositionBox SeenBox(const LightView& view, std::span<const Vec3> points);
// Of each volume, with all that lies in its shadow. Empty: the solid has no view.
std::vector<PositionBox> SeenBoxesOfVolumes(const BspSolid& solid);
