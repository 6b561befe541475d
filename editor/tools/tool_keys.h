#pragma once

// Letters that a tool of the 3D view reads while Ctrl or the space bar is held: then they are no
// shortcuts.

struct EditorProgram;

bool IsKeyOfTool(EditorProgram& program, int key);
