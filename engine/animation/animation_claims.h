#pragma once

// What operations on skeletons and keyframes rely on, for their asserts.

#include "engine/animation/keyframe_track.h"
#include "engine/animation/skeleton.h"

// Its root and all children are bones, no key has more of them, and the matrices are theirs.
bool IsSoundSkeleton(const Skeleton& skeleton);

// All four bones of every vertex are there.
bool HasOnlyBonesOf(const Object3D& object, const Skeleton& skeleton);

// Every object has as many keys as the camera.
bool HasKeysForAll(const KeyframeTrack& track);
