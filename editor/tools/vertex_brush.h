#pragma once

// A round brush for the vertices of the current object: while vertices are selected, Ctrl and a
// click select those that it reaches, and with C unselect them. While bone weights are painted, a
// click gives them to the current bone.
//
// It reaches over the surface up to sharp edges, with X beyond them. W leaves out faces that are
// turned away, Q those that lie along the selection. + and - of the number pad change its size.

#include "editor/tools/mouse_tools.h"

// The program's share.
struct VertexBrushState {
    float brushRadius = 0.5f; // 0.1 to 32
};

bool IsPaintingWeights(EditorProgram& program);
bool IsVertexBrushOn(const MousePass& pass);
PassGoes ApplyVertexBrush(MousePass& pass);
