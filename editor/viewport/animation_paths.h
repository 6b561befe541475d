#pragma once

// The keys of the scene's animation in the 3D view: where the camera and the selected objects stand
// in each, and the ways between them.

struct EditorProgram;

void DrawAnimationPaths(EditorProgram& program);
