#pragma once

// Runs of stored poses that are copied and turned round, with all their parts. What would lie
// beyond the last key is left out, and ranges may overlap. Imported animations come along, unless
// only one bone is chosen.

#include "engine/animation/skeleton.h"

constexpr int allBones = -1;

// Poses by key and bone, as Skeleton::keys has them.
using KeyRange = std::vector<std::vector<BonePose>>;

KeyRange TakeKeyRange(const Skeleton& skeleton, int from, int count);
void PutKeyRange(Skeleton& skeleton, int to, const KeyRange& range, int bone = allBones);

void CopyKeyRange(Skeleton& skeleton, int from, int to, int count, int bone = allBones);
// The first key changes places with the last, and so on.
void ReverseKeyRange(Skeleton& skeleton, int from, int count, int bone = allBones);
// Copies the range one behind the other.
void RepeatKeyRange(Skeleton& skeleton, int from, int count, int to, int times,
                    int bone = allBones);

// The keys before the one from which on the figure stands still: at rest, or in a pose that was
// stored into all keys. 0: it never moves.
int CountMovingKeys(const Skeleton& skeleton);
// The last one to show: a pose that the figure keeps belongs to its animation, rest doesn't.
int LastShownKey(const Skeleton& skeleton);
