#pragma once

// The objects of the 3D view while it doesn't show their baked light. Surfaces come first, from far
// to near, then all that is drawn over them.

struct EditorProgram;

void DrawObjectPasses(EditorProgram& program);
// One added object, in the plain light of this view and at the device's world matrix.
void DrawAddedSurface(EditorProgram& program, int index);
// Over the baked light.
void DrawWorldObjectEdges(EditorProgram& program);
