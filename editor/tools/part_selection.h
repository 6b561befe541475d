#pragma once

// Selecting vertices and faces of the current object with the mouse.
//
// With the space bar a drag selects what lies in a rectangle, with Ctrl too in a circle, and with
// Shift in a lasso. D adds to the selection, C (or Alt, for faces) takes away from it, F keeps what
// is in both. S selects vertices of the second object, too. Without the space bar, Shift and a
// click choose a single vertex, and a click on a face its flat region.

#include "editor/tools/mouse_tools.h"

bool IsSelectingVertices(const MousePass& pass);
PassGoes ApplyVertexSelectTool(MousePass& pass);

bool IsSelectingFaces(const MousePass& pass);
PassGoes ApplyFaceSelectTool(MousePass& pass);
