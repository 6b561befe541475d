#pragma once

#include "engine/runtime/toolkit/toolkit_drawing.h"

// Draws a dialog with its widgets, and gives them the mouse and the keys unless
// windowing.inactive is set. Gives the ids of the widgets that were used: besides the pressed one
// there can be a text that has the keys, and a slider under the pointer.
std::vector<int> DrawDialog(Toolkit& toolkit, bwDialog& dialog);

bool IsPointerOverDialog(const Toolkit& toolkit, const bwDialog& dialog);
