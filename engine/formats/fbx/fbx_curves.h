#pragma once

// Animation curves: one number over time.

#include <cstdint>
#include <optional>
#include <vector>

#include "engine/formats/fbx/fbx_nodes.h"

constexpr int64_t fbxTicksPerSecond = 46'186'158'000;

// How a curve goes from a key to the next one.
enum class FbxInterpolation { Linear, Cubic, Constant, ConstantNext };

struct FbxKey {
    double time = 0; // in seconds
    float value = 0;
    FbxInterpolation interpolation = FbxInterpolation::Linear;
    float slope = 0, nextSlope = 0; // of a cubic piece at its ends, per second
};

using FbxKeyList = std::vector<FbxKey>; // in the order of their times

inline double FbxSeconds(int64_t ticks) {
    return static_cast<double>(ticks) / fbxTicksPerSecond;
}

// Of an "AnimationCurve" node. No value: it is damaged.
std::optional<FbxKeyList> ReadFbxCurve(const FbxNode& curve);
// Of the "Key" node in a channel of a take, where files before version 7 have their animation.
FbxKeyList ReadFbxTakeKey(const FbxNode& key);

// Before the first key and behind the last one the curve stays level. The fallback is the value of
// a list without keys.
float EvaluateFbxKeyList(const FbxKeyList& keys, double time, float fallback);
