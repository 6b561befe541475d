#pragma once

// A rectangle dragged with the space bar selects keys on the paths of the animation, or points of
// the shape; the arrows then move them.

#include "editor/tools/mouse_tools.h"

bool IsSelectingPaths(const MousePass& pass);
PassGoes ApplyPathSelectTool(MousePass& pass);

// In pixels of the view.
void SelectPathKeysInBox(EditorProgram& program, Vec2 start, Vec2 end);
void SelectShapePointsInBox(EditorProgram& program, Vec2 start, Vec2 end);
