#pragma once

// Globals that a script offers to the editor, where they can be changed while the game runs.

#include <memory>
#include <string>
#include <vector>

#include "engine/math/vectors.h"

enum class PublicKind { Int = 1, Float = 2, Vector = 3 };

struct PublicVariable {
    PublicKind kind = PublicKind::Int;
    std::string name;
    void* value = nullptr; // an int32_t, a float or three floats; only while the program lives
    std::weak_ptr<void> programLife;

    // When it was offered.
    int startInt = 0;
    Vec3 startFloats = {}; // of a float, x
};

// A run share.
struct PublicVariables {
    std::vector<PublicVariable> list; // each variable once, in the order of the calls
};

// A constant of one of the main scene's effects, which the editor can change as well.
struct PublicShaderValue {
    int shader = 0; // slot
    std::string name;
    Vec4 value, startValue;
};

// A run share.
struct PublicShaderValues {
    std::vector<PublicShaderValue> list; // each constant once
    bool allArePublic = false;           // also those that a script doesn't offer by itself
};
