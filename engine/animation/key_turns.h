#pragma once

// Where keys have their objects. Those of added objects turn them by a rotation, by an orientation,
// or by both.

#include "engine/animation/keyframe_track.h"

// The same key with both in its orientation.
AddedObjectKey WithWholeOrientation(const AddedObjectKey& key);
// Both as angles; of all that turn so, those nearest to others.
Vec3 WholeRotation(const AddedObjectKey& key, const Vec3& near);
// The sine of half the angle from one to the other.
float TurnBetween(const AddedObjectKey& a, const AddedObjectKey& b);
// But for rounding, also on the way from one to the other: between angles that look alike, objects
// may make whole turns.
bool IsSameTurn(const AddedObjectKey& a, const AddedObjectKey& b);
// One turns by its rotation alone, as first keys do, and the other one by its orientation alone, as
// stored keys do. Blended field by field, they could turn the long way round.
bool TurnInTwoWays(const AddedObjectKey& a, const AddedObjectKey& b);

Mat4 PlacementOf(const WorldObjectKey& key);
Mat4 PlacementOf(const AddedObjectKey& key);
// The object goes its whole way elsewhere.
void MoveKey(AddedObjectKey& key, const Mat4& motion);
void MoveKeys(std::vector<WorldObjectKey>& keys, const Mat4& motion);
void MoveKeys(std::vector<AddedObjectKey>& keys, const Mat4& motion);
