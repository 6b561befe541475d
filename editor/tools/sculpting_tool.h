#pragma once

// Sculpting the current object by dragging a brush over it.
//
// + and - change the brush's size, * and / its force; with Ctrl they turn and change its slide. The
// space bar with a Shift key gives it the greatest force, out with the left and in with the right
// one. X, Y and Z keep the vertices on that axis. Tab and clicks on the picture in the corner
// change its shape.
//
// With a stamp, the replicate, X, Y and Z turn it instead, or with Shift make it larger.

#include "editor/tools/mouse_tools.h"

bool IsBrushing(const MousePass& pass);
PassGoes ApplySculptBrush(MousePass& pass);
