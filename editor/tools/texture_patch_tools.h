#pragma once

// Clicks that lay a patch of the panel's texture onto the current object, a fading one that follows
// the surface or a flat square, or that inflate the object.
//
// Page up and page down change the size, left and right turn the texture. With Shift the square
// ends where the surface ends, with Ctrl it goes on over other surfaces nearby. Shift pushes the
// surface in instead of out.
//
// Silly Impostors with one of the "Patch" buttons press the replicate's picture, its relief or both
// onto the object.

#include "editor/tools/mouse_tools.h"

bool IsTexturePatchClick(const MousePass& pass);
PassGoes ApplyTexturePatchClick(MousePass& pass);

// In every frame, after the view: what a click would do.
void DrawTexturePatchPreview(EditorProgram& program);
