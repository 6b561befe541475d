#pragma once

// Selecting vertices and faces of the current object with the mouse.
//
// With the space bar a drag selects what lies in a rectangle, with Ctrl too in a circle, and with
// Shift in a lasso. D adds to the selection, C (or Alt, for faces) takes away from it, F keeps what
// is in both. S selects vertices of the second object, too.
//
// Without the space bar, Shift and a click choose a single vertex; with Ctrl as well the level row
// of edges through it, and with Alt the steep one. 4 on the number pad, Shift and Ctrl part the
// faces between selected vertices from the others.
//
// A click on a face chooses its flat region. With Shift the face alone comes to the selection. With
// Ctrl the click chooses all that shares vertices with the face, with X also beyond seams, and of
// that with Alt only what follows the same bone; with Shift, too, it comes to the selection. Where
// the space bar is held as well, all these leave the selection. With the right Alt, or for figures
// with Shift and Ctrl, a click chooses all that follows the bone. With W it tells the bone's
// number.

#include "editor/tools/mouse_tools.h"
#include "engine/edit/meshes/part_tags.h"

bool IsSelectingVertices(const MousePass& pass);
PassGoes ApplyVertexSelectTool(MousePass& pass);

// Into the journal, as whoever changes the selection with the mouse does.
void WriteSelection(MousePass& pass, TaggedParts parts);

bool IsSelectingFaces(const MousePass& pass);
PassGoes ApplyFaceSelectTool(MousePass& pass);
