#pragma once

// Single bones without the whole skeleton: where one stands, and how the bones above it turn when
// it is pulled.

#include "engine/animation/skeleton.h"

// A bone and all its parents. Which bones it has depends on the parent links, not on the child
// lists.
struct BoneChain {
    std::vector<int> bones; // the bone itself first, the root last
    // Of each of them, in the skeleton's space.
    std::vector<Mat4> matrices;
    std::vector<Vec3> positions; // of the pivots
};

// Where nothing is computed yet; empty: there is no such bone.
BoneChain MakeBoneChain(const Skeleton& skeleton, int bone);
// From the current pose.
void ComputePivotBoneMatrix(const Skeleton& skeleton, BoneChain& chain);
// The same without scales and alterations, and without what the root does.
void ComputeChainPositions(const Skeleton& skeleton, BoneChain& chain);

// Turns the joints above the bone so that it moves from its place towards 8 times this offset, by
// cyclic coordinate descent. The root keeps its orientation, and its child if it has just one.
void SolveInverseKinematics(Skeleton& skeleton, int bone, float dx, float dy, float dz);
