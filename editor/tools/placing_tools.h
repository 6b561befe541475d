#pragma once

// Clicks that put a lamp, a plant or a copy of the replicate onto what is under the pointer.
//
// For the replicate: Y turns it, 2 to 4 exchange it for an earlier one, held X and Z make it touch
// its neighbours, and with Shift it stands on the point.

#include "editor/tools/mouse_tools.h"

struct PickFilter; // editor/viewport/picking.h

// It selects a lamp, or else places one on the current object.
bool IsLightClick(const MousePass& pass);
PassGoes ApplyLightClick(MousePass& pass);

bool IsPlacingClick(const MousePass& pass);
PassGoes ApplyPlacingClick(MousePass& pass);

// In every frame, after the view: what a click would place.
void DrawPlacingPreviews(EditorProgram& program);

// What things are placed on: all that is shown, but for navigation meshes, which are looked
// through.
PickFilter PlacingFilter(EditorProgram& program);
