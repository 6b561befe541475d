#pragma once

// Key poses of a walk, a run or a jump, made for any skeleton with two knees and two elbows.

#include "engine/animation/skeleton.h"

// The numbers are those of scripts and dialogs.
enum class Gait {
    WalkBiped = 0,
    WalkQuadruped = 1,
    RunQuadruped = 2,
    RunBiped = 3,
    JumpBiped = 4,
};

struct GaitOptions {
    Gait gait = Gait::WalkBiped;
    int firstKey = 0;
    int poseCount = 2;    // of a step, so of half a cycle; or of the jump
    float stepLength = 0; // or the height of the jump
    float pelvisRoll = 0; // degrees
    float legGap = 0;     // degrees that the legs are spread by
    int elbowL = -1, elbowR = -1, kneeL = -1,
        kneeR = -1; // an animal's elbows are on its front legs
};

enum class GaitResult {
    Done,
    NothingToDo,  // the step length is negative, or there are no poses to make
    NoSuchLimbs,  // a knee or an elbow is no bone
    NoHeight,     // all pivots are on one level: there is nothing to measure the step by
    KeysBeyondEnd // there are only 1,024
};

// Writes the turns of the limbs, and how the body goes up and down, into the keys from firstKey on:
// two for each pose, in a jump one. Other values of the keys stay. With another result than Done
// nothing is written.
[[nodiscard]] GaitResult GenerateGaitPoses(Skeleton& skeleton, const GaitOptions& options);

// Moves each of these keys down by one and the first behind the last, but for the scales.
void RotateBoneKeys(Skeleton& skeleton, int firstKey, int count);
// The height in a key that the bone's matrix gives. The current pose stays.
float BoneHeightInKey(Skeleton& skeleton, int bone, int key);
