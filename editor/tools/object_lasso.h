#pragma once

// A drag with the space bar held starts a multiple selection of the objects in a rectangle, or with
// Shift in a free shape. While there is one, the free shape adds to it and the rectangle toggles.

#include <vector>

#include "editor/tools/mouse_tools.h"

bool IsObjectLassoOn(const MousePass& pass);
PassGoes ApplyObjectLasso(MousePass& pass);

// They mark objects of the edited table, in the device's view. True: there are some.
// By their vertices, and by four points of each face.
bool SelectObjectsInBox(EditorProgram& program, Vec2 corner, Vec2 otherCorner);
void ToggleObjectsInBox(EditorProgram& program, Vec2 corner, Vec2 otherCorner);
// By their vertices alone.
bool SelectObjectsInLasso(EditorProgram& program, const std::vector<Vec2>& polygon);
