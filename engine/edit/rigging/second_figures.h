#pragma once

// What a world object takes over from the second selected one, another figure or a part: its place
// on a bone, its bones, its keys, or its mesh.

#include "engine/edit/core/edit.h"

// All keys from this one on, bone by bone of the same number.
Outcome CopyKeysOfSecond(Edit& edit, int firstKey);

// The object comes to stand on this node of the second one's tree. Without bones it gets one.
Outcome HangOnSecondsNode(Edit& edit, int node);

struct SharedBonesOptions {
    bool byNormals = false; // only vertices behind the surface lend their weights
    bool keepsWeights = false;
};
// The object gets the second one's tree and place, and each vertex the weights of the nearest one.
Outcome TakeBonesOfSecond(Edit& edit, const SharedBonesOptions& options);

// The second figure becomes a part of the current one, below this node.
Outcome MergeSecondFigure(Edit& edit, int node);

// A copy of the second object becomes a part of the current one and follows this temporary node.
// atNode: its origin stands there; else it stays where it is in the world.
Outcome GraftSecondObject(Edit& edit, int node, bool atNode);
