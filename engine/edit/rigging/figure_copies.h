#pragma once

// Objects that are made from the current figure in its poses, and puppets in its place.

#include "engine/edit/core/edit.h"

// ---- Of its tree

// The pose of this key, with its lowest point at y = 0, takes the bank's place (0 to 3).
Outcome StorePoseIntoBank(Edit& edit, int bank, int key);

// Objects without bones in the poses of the keys 0 to lastKey, side by side, replace the figure,
// which is the only world object. onGround: the lowest point of each lies at y = 0.
Outcome CompileMorphing(Edit& edit, int lastKey, bool onGround);

// ---- Of its temporary nodes

// An object for each link replaces it: a box, or a copy of what the bank holds.
constexpr int boxSticks = -1;
Outcome ReplaceByStickPuppet(Edit& edit, int bank);

// What the bank holds replaces it. Its vertices follow the nodes that the nearest old ones did.
Outcome ReplaceSkinByBank(Edit& edit, int bank);
