#pragma once

// Edits of runs of stored poses. Whole keys are moved, with all that they hold of each bone. A run
// ends at the last key: what would lie beyond it is dropped. Keys that don't exist are left out.
// The current pose stays, unless a function says so.

#include "engine/animation/key_ranges.h"
#include "engine/animation/take_edits.h"

// The part of the range that exists.
KeySpan ExistingKeys(KeySpan range);

BonePose MixPoses(const BonePose& a, const BonePose& b, float t);

// The later keys move down, and so do the imported animations, which keep their speed. The last key
// stays, and repeats where there is nothing to follow.
void RemoveKeys(Skeleton& tree, KeySpan range);
// The key and all later ones move up by one; the key itself repeats. The last one is lost.
void InsertKey(Skeleton& tree, int key);
// The current pose comes to lie halfway between the keys beside this one. False: none is before it.
bool PoseBetweenNeighbours(Skeleton& tree, int key);

// Writes a copy that takes so many times as long, from `to` on.
void CopyKeysStretched(Skeleton& tree, KeySpan range, int to, int factor);
// Writes a copy mirrored at the plane through the root that this axis (0 or 2) crosses: what the
// left limbs did, the right ones do.
void CopyKeysMirrored(Skeleton& tree, KeySpan range, int to, int axis);
// Turns all bones less far, by this fraction of their turns. Rotations of all keys become
// quaternions.
void LessenTurns(Skeleton& tree, KeySpan range, float fraction);
