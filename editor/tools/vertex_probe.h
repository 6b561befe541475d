#pragma once

// While vertices are selected and Shift is held: marks the vertex under the pointer, and puts its
// number and its first two bones into the information line.

struct EditorProgram;

// In every frame, over the 3D view.
void DrawVertexProbe(EditorProgram& program);
