#pragma once

// The keys of added objects turn them by a rotation, by an orientation, or by both.

#include "engine/animation/keyframe_track.h"

// The same key with both in its orientation.
AddedObjectKey WithWholeOrientation(const AddedObjectKey& key);
// Both as angles; of all that turn so, those nearest to others.
Vec3 WholeRotation(const AddedObjectKey& key, const Vec3& near);
// One turns by its rotation alone, as first keys do, and the other one by its orientation alone, as
// stored keys do. Blended field by field, they could turn the long way round.
bool TurnInTwoWays(const AddedObjectKey& a, const AddedObjectKey& b);
