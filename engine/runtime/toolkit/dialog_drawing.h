#pragma once

#include "engine/runtime/toolkit/toolkit_drawing.h"

// Draws a dialog with its widgets, and gives them the mouse and the keys unless
// windowing.inactive is set. Gives the id of the widget that was used; -1: none.
int DrawDialog(Toolkit& toolkit, bwDialog& dialog);
