#pragma once

// Building an object face by face, on a square work plane that floats in the view.
//
// Each third click makes a triangle; points that are clicked with Shift held become a polygon when
// it is released. A point near a vertex means that vertex. The arrows and Page Up and Down turn the
// plane; X, Y and Z lay it across an axis. U and I, O and P, L and M move it along x, y and z, with
// Shift along its own axes. Tab shows the current texture on it. Enter cuts the object by the plane
// and keeps what lies behind it. The space bar turns the last face round, Delete and Ctrl+Z take it
// back, Backspace forgets the points.

#include "editor/tools/mouse_tools.h"

// Ends the mode, too: the mesh then takes its source's place, or becomes a new world object.
void StartFaceBuilding(EditorProgram& program, int worldObject); // -1: with nothing
void EndFaceBuilding(EditorProgram& program);
// Before the project is saved or backed up: the scene gets what was built so far, and the mode goes on. False:
// it can't take it now, and the user was told why.
bool StoreBuiltFaces(EditorProgram& program);

bool IsBuildingFaces(const MousePass& pass);
PassGoes ApplySculptTool(MousePass& pass);
// In each frame, over the drawn scene.
void DrawSculptTool(EditorProgram& program);
