#pragma once
// Edits of the selected vertices and faces of the current object. Those of vertices need the mode
// that selects them.
#include "engine/edit/core/edit.h"

// ---- Vertices

// The selected ones go to their middle and become one. Points without faces become one with the
// mean of their colours.
struct MergeOptions {
    bool keepsMap = false; // else the map coordinates become the mean as well
    bool bridges = false;  // instead joins two rows of open edges by a new object
};
Outcome MergeVerticesToSingle(Edit& edit, const MergeOptions& options);
// They go to their middle and stay apart.
Outcome CloseSelectedVertices(Edit& edit, bool movesMap);

Outcome SplitSelectedEdges(Edit& edit);
Outcome DuplicateVertices(Edit& edit);
Outcome DoubleVertices(Edit& edit);
Outcome DispatchVertices(Edit& edit);
// Parts the faces all of whose corners are selected from the others.
Outcome SeparateSelectedFaces(Edit& edit);

// ---- Faces

Outcome DuplicateFaces(Edit& edit);
Outcome DoubleFaces(Edit& edit);
// Divides them finely, and drops what the texture doesn't show; `high`: four times as finely.
Outcome AlphaTessellateFaces(Edit& edit, bool high);
// Parts them from the others, with normals of their own; and joins their vertices again.
Outcome DissociateGroup(Edit& edit);
Outcome MergeGroup(Edit& edit);
Outcome SetTransparencyOfFaces(Edit& edit);
// Takes out faces that hang on by one edge, once or until there are none.
Outcome RemoveDanglingFaces(Edit& edit, bool untilNone);
