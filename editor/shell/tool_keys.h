#pragma once

// Keys that a tool reads for as long as they are held. Then they are no shortcuts, and the arrows
// don't move the view.

struct EditorProgram;

bool IsKeyOfTool(EditorProgram& program, int key);
