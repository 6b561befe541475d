#pragma once

// Turns the current object, or its shape, so that both lie along the axes. All refuse in a multiple
// selection.

#include "engine/edit/core/edit.h"

// The object turns until the plane through its selected parts, or all of it, is level.
Outcome BackToOrientationPlanar(Edit& edit);
// A new world object that lies on this plane.
Outcome AddFittedPlaneObject(Edit& edit);
// The shape turns until the box around the selected parts, or all, stands upright.
Outcome StraightenToBox(Edit& edit);
// Lays the longest side of each selected group of faces level. A line needs the face mode.
Outcome OrientGroupsInside(Edit& edit, bool fromMenu);

// The object turns as it is seen in this direction; the second one finds that in which its faces
// hide each other least.
Outcome OrientToView(Edit& edit, const Vec3& direction);
Outcome OrientToLeastOverlapView(Edit& edit);

// Takes out what can't be seen from one side of the object, across where it is thinnest.
Outcome DeleteUnseenFromBoxSide(Edit& edit);
