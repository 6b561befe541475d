#pragma once

// Bending and stretching the current object while the right button is held, by where the pointer
// is: with Ctrl the way to the side doesn't count, with Shift the way up and down.
//
// The space bar makes the other end stay. X changes how the object between the ends follows; while
// the button is held it makes a bend a twist.

#include "editor/tools/mouse_tools.h"

bool IsBending(const MousePass& pass);
PassGoes ApplyBendStretchTool(MousePass& pass);
