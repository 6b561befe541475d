#pragma once

// What becomes of imported animations when the keys that they stand on are edited. They keep their
// speed.

#include "engine/animation/skeleton.h"

struct KeySpan {
    int start = 0;
    int end = 0; // the first key behind it
};

// For keys that get other poses: what was known of the animations there holds no longer.
void ForgetTakes(Skeleton& tree, KeySpan range);
// For keys from this one on that are copied from the other tree.
void CopyTakes(Skeleton& tree, const Skeleton& other, int firstKey);

// ---- Used by the edits of keys in this folder

struct KeyCopies {
    int to = 0;
    int count = 1;  // one behind the other
    int factor = 1; // each takes so many times as long
};
// Those that lie whole in the range come along with its copies, which replace what was there.
void CopyTakesInside(Skeleton& tree, KeySpan range, const KeyCopies& copies);
void ReverseTakesInside(Skeleton& tree, KeySpan range);
void RemoveTakeKeys(Skeleton& tree, KeySpan range);
void InsertTakeKey(Skeleton& tree, int key);
