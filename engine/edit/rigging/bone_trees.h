#pragma once

// The tree of bones of the current world object as a whole.

#include "engine/edit/core/edit.h"

struct Object3D;
struct Skeleton;

// Ready-made ones in the object's size. Refused if it has a tree.
Outcome NewBiped(Edit& edit);
Outcome NewQuadruped(Edit& edit);

// Its object moves with the tree: renderings and games leave out figures without this mark.
void ShowTree(Object3D& mesh, Skeleton& tree);
// The same if the object had none. Meshes with a tree are stored inside out, so a room, which
// isn't, is turned round and becomes an exterior.
void ShowNewTree(Object3D& mesh, Skeleton& tree);
// Before the object loses its tree: a room would be seen from inside.
void KeepOutsideOfFigure(Object3D& mesh);

// Every vertex follows its nearest bones.
Outcome WeightByTree(Edit& edit);
Outcome DeleteTree(Edit& edit);

// ---- Links between its temporary nodes

Outcome LinkNodes(Edit& edit, int parent, int child);
Outcome DeleteNodeLink(Edit& edit, int parent, int child);
Outcome ReduceNodeLink(Edit& edit, int parent, int child); // removes the nodes between them
Outcome MergeSon(Edit& edit, int parent, int child);
