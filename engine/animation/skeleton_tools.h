#pragma once

// Edits of a whole skeleton: its pivots, its keys, and how its rotations are expressed.

#include "engine/animation/skeleton.h"

// ---- Pivots

void ScaleSkeleton(Skeleton& skeleton, float sx, float sy, float sz);
// Scales the pivots with y > 0 by the second factors, the others by the first.
void ScaleSkeletonHalves(Skeleton& skeleton, const Vec3& upper, const Vec3& lower);
void TranslateSkeleton(Skeleton& skeleton, float dx, float dy, float dz);
void TranslateBoneSubtree(Skeleton& skeleton, int bone, float dx, float dy, float dz);
// Moves the only child, with all below it, away from the bone. Does nothing with several children.
void StretchSingleChildBone(Skeleton& skeleton, int bone, float amount);

// ---- Rotations

// The Euler angles of a turn by eulers and then by q.
Vec3 QuaternionToEulerDegrees(const Vec3& eulers, const Quat& q);
// Express the rotations of the pose and of all keys by one of their two parts alone.
void ConvertBonesToEulerOnly(Skeleton& skeleton);
void ConvertBonesToQuaternionOnly(Skeleton& skeleton);

// ---- Keys

// The current pose becomes the pose at rest, for when the mesh was moved into it. The keys change
// so that they show what they showed before; their rotations become Euler angles. Scales of the
// pose go into the pivots only.
void ApplyPoseAsRest(Skeleton& skeleton);
// Fills keyMaxTranslation. Of equally long ones the first bone's counts.
void ComputeKeyMaxTranslations(Skeleton& skeleton);
