#pragma once

// Makes parts of the current object's textures transparent: those that are seen in a lasso, which
// is drawn with Shift. Without Shift the mouse turns the camera.

#include "editor/tools/mouse_tools.h"

void ToggleAlphaLasso(EditorProgram& program);

bool IsAlphaLassoOn(const MousePass& pass);
PassGoes ApplyAlphaPaintLasso(MousePass& pass);
