#pragma once

// The current pose of a skeleton: from its keys, and into matrices. Poses of different skeletons
// can be computed at the same time.

#include "engine/animation/skeleton.h"

// ---- Keys. One that doesn't exist reads as the pose at rest. The matrices stay as they are.

void ReadBonesKey(Skeleton& skeleton, int k);
// False: there is no such key, and nothing is stored.
[[nodiscard]] bool StoreBonesKey(Skeleton& skeleton, int k);
// Poses the bones between two keys, at the fraction t, with their alterations.
void InterpolateBonesKeys(Skeleton& skeleton, int k1, int k2, float t);
// Blends by t the pose between k1 and k2 with the one between k3 and k4.
void InterpolateBonesTwoKeys(Skeleton& skeleton, int k1, int k2, float t1, int k3, int k4, float t2,
                             float t);
// Ends all alterations.
void ResetBonePoseOffsets(Skeleton& skeleton);

// ---- Matrices

// What a pose does to a point of the skeleton at rest. The alteration turns it after the Euler
// angles.
Mat4 BonePoseMatrix(const BonePose& pose, const Vec3& pivot, const Vec3& alterationEuler = {});
// Fills boneMatrices for this bone and all below it.
void ComputeBoneMatrices(Skeleton& skeleton, const Mat4& parent, int bone);
// The same for the whole skeleton in its own space.
void ComputeRestPose(Skeleton& skeleton);
