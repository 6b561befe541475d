#pragma once

// Bones that swing by themselves, each on the pivot of its parent.

#include "engine/animation/skeleton.h"

enum class SkeletonBase {
    AsPosed = 0,   // the root's children hang where the pose has them
    Upright = 1,   // they hang along the root's own y axis
    FixedRoot = 2, // the same, and the root keeps its rotation at rest
};

struct SkeletonStep {
    Vec3 move; // turns the root
    float time = 1;
    int base = static_cast<int>(SkeletonBase::Upright);
    float momentum = 1, velocity = 1; // how much a bone resists turning and moving
    Vec3 gravity = {0, 0.1f, 0};
    bool rootFree = true; // else the root's pose stays as it is
};

// Two keys of the skeleton hold the motion: its pose is drawn from `key`; `stateKey` has the
// speeds, in the place of Euler angles and translations. Both exist.
void SolveBonesTreePhysics(Skeleton& skeleton, int key, int stateKey, const SkeletonStep& step);
