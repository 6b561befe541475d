#pragma once

// Edits of one stored pose, or of a run of them, in all bones of a skeleton. The current pose
// stays. With a key that doesn't exist nothing happens.

#include "engine/animation/skeleton.h"

void ResetBonesTreeKey(Skeleton& tree, int key);
void CopyBonesTreeKey(Skeleton& tree, int key, int from);
// Rotations and translations of `from` come on top of those of the key; its scales stay.
void AddBonesTreeKey(Skeleton& tree, int key, int from);

// The key shows the same rotations, by one of their two parts alone.
void FoldKeyEulersIntoQuats(Skeleton& tree, int key);
void FoldKeyQuatsIntoEulers(Skeleton& tree, int key);

// Key by key upwards, between bones with the same id. The run ends with the last key of either
// side; a negative count means all up to there. Both may be the same skeleton.
void CopyBonesTreeKeys(Skeleton& dest, int start, const Skeleton& src, int from, int count);
