#pragma once

// Painting the textures of the current object by dragging the mouse over it.
//
// Ctrl paints only the alpha, Shift only faces in one plane; the space bar fills these. X tints, W
// colours without changing light and shade, and both together tint little by little. C takes the
// colour under the pointer. Where faces are selected, only they take paint.

#include "editor/tools/mouse_tools.h"

bool IsSpraying(const MousePass& pass);
PassGoes ApplySprayTool(MousePass& pass);
// Once the window "Spray Colors" is closed, perhaps in the middle of a stroke.
void FinishSpraying(EditorProgram& program);
