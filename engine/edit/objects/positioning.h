#pragma once
// Puts objects at given places, or where others are.
#include "engine/edit/core/edit.h"

// Of the current object, outside a multiple selection. What is not given stays.
Outcome SetCoordinates(Edit& edit, std::optional<Vec3> position, std::optional<Vec3> rotation);
Outcome ResetRotations(Edit& edit);
// This axis of the current object points at the second one.
Outcome PointToSecond(Edit& edit, int axis);

// The four places, 0 to 3, that each added object remembers.
Outcome StorePositions(Edit& edit, int slot);
Outcome ReadPositions(Edit& edit, int slot);

// The current world object moves until its last selected vertex lies on the nearest vertex of the
// second one.
Outcome SnapToSecond(Edit& edit);
// The vertices of the current world object sink or rise onto the second one; those that sink stop
// the gap above it. keepsRelief: instead half of the height differences between them stays. What
// the second object isn't above or below stays.
Outcome FlattenOntoSecond(Edit& edit, float gap, bool keepsRelief = false);
// The same for each connected part, which keeps its shape and comes to stand on its lowest vertex.
Outcome FlattenPartsOntoSecond(Edit& edit, float gap);
// The current object gets a copy of the second one's faces, where these are in the world. From the
// menu the second one is the current object then.
Outcome AddSecondToCurrent(Edit& edit, bool fromMenu);
