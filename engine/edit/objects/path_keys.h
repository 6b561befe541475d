#pragma once

// The keys of the scene's animation that are selected on its paths, and moving them.

#include <set>

#include "engine/edit/core/edit.h"

// A share of the workbench. By the numbers of the keys.
struct PathKeySelection {
    std::set<int> eyes, targets;        // of the camera
    std::set<int> worldKeys, addedKeys; // of the current object
    bool operator==(const PathKeySelection&) const = default;
};

struct KeyNudgeOptions {
    // 0 to 5 move along x, y and z, each first backwards; 6 to 11 turn the object's keys likewise.
    int direction = 0;
    bool isCoarse = false; // ten times as far
    float length = 1;      // by the usual way
};
Outcome NudgeSelectedAnimationKeys(Edit& edit, const KeyNudgeOptions& options);
