#pragma once

// The shape path in the 3D view. It shows unless the user selects or paints something else.

struct EditorProgram;

void DrawShapePath(EditorProgram& program);
