#pragma once

// Runs of a skeleton's keys that a model file plays as animations of their own. What lies outside
// of them, such as the pose at rest in key 0, has no speed of its own.

#include <string>

struct AnimationTake {
    std::string name; // as the file has it; may be empty
    int firstKey = 0;
    int keyCount = 0;
    float seconds = 0; // from its first key to its last
    bool operator==(const AnimationTake&) const = default;
};
