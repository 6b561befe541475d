#pragma once

// The tree of bones of the current world object as a whole.

#include "engine/edit/core/edit.h"

// Ready-made ones in the object's size. Refused if it has a tree.
Outcome NewBiped(Edit& edit);
Outcome NewQuadruped(Edit& edit);

// Every vertex follows its nearest bones.
Outcome WeightByTree(Edit& edit);
Outcome DeleteTree(Edit& edit);

// ---- Links between its temporary nodes

Outcome LinkNodes(Edit& edit, int parent, int child);
Outcome DeleteNodeLink(Edit& edit, int parent, int child);
Outcome ReduceNodeLink(Edit& edit, int parent, int child); // removes the nodes between them
Outcome MergeSon(Edit& edit, int parent, int child);
