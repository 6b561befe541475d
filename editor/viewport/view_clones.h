#pragma once

// The clones of a running game, while the 3D view doesn't show baked light.

struct EditorProgram;

void DrawViewClones(EditorProgram& program);
