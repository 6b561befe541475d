#pragma once

// The lightning that a game's scripts draw, as far as they read it back.

#include <array>
#include <vector>

#include "engine/math/vectors.h"

constexpr int lightningRecordCount = 16;
constexpr int maximumLightningSegments = 512; // of each record

struct LightningSegment {
    Vec3 start, end;
    float alpha = 0;
};

struct LightningState {
    std::array<std::vector<LightningSegment>, lightningRecordCount> lightningRecords;
    int currentLightning = 0; // that scripts read and add to; whoever sets it checks the number
};

inline int LightningSegmentCount(const LightningState& state) {
    return static_cast<int>(state.lightningRecords[state.currentLightning].size());
}
// Scripts ask for any number: one that doesn't exist has zeros.
inline LightningSegment GetLightningSegment(const LightningState& state, int segment) {
    const bool exists = segment >= 0 && segment < LightningSegmentCount(state);
    return exists ? state.lightningRecords[state.currentLightning][segment] : LightningSegment();
}
inline Vec3 LightningSegmentStart(const LightningState& state, int segment) {
    return GetLightningSegment(state, segment).start;
}
inline Vec3 LightningSegmentEnd(const LightningState& state, int segment) {
    return GetLightningSegment(state, segment).end;
}
inline float LightningSegmentAlpha(const LightningState& state, int segment) {
    return GetLightningSegment(state, segment).alpha;
}
