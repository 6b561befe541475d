#pragma once
// Puts marked objects in order, and fits shapes to other places.
#include "engine/edit/core/edit.h"

// The marked objects stand side by side around the origin, as far apart as the largest needs.
Outcome ArrangeOnGrid(Edit& edit);

// The selected vertices of the current object go to the nearer end of its box along its shortest
// side, or to the farther one.
Outcome FlattenToBounds(Edit& edit, bool toFarther);

// The current object gets the origin of the second one, and stays where it is.
Outcome FitToPreviousOrigin(Edit& edit);

// All shapes move back by this offset, which the view has from the current object, and their
// origins stay.
Outcome FixPlacementOffset(Edit& edit, const Vec3& offset);
