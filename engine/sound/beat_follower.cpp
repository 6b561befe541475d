#include "engine/sound/beat_follower.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr int silentValue = 100; // louder music gives smaller values
constexpr int chord1Bound = 5000;
constexpr int chord2Bound = 341;
constexpr int beatIndexCount = 9;
constexpr float energyStep = 0.075f;

// The more beats there have been, the less the levels count.
int ValueOfLevel(const BeatFollower& follower, int level) {
    const float share = follower.runTime > 0 ? follower.beatTime / follower.runTime : 0;
    const float density = std::min(std::max(0.01f, share) * 3, 1.5f);
    const float scale = 1 / std::trunc(density * 65536 + 32768);
    return static_cast<int>(silentValue - static_cast<float>(level * 1000) * scale);
}

void StepChord(ChordCounter& chord, bool isCalm, int bound) {
    const int wanted = chord.count + (isCalm ? chord.step : 0);
    chord.count = std::clamp(wanted, 0, bound);
    if (!isCalm || chord.count != wanted) {
        chord.step = -chord.step;
    }
}

void StepEnergy(BeatFollower& follower, float frameTime) {
    const float beats = follower.beatTime;
    const float all = follower.runTime;
    const bool grows = (beats > 0.75f * all && beats < 0.85f * all) || beats > 0.995f * all;
    follower.beatEnergy = std::clamp(
        follower.beatEnergy + (grows ? energyStep : -energyStep) * frameTime, 0.0f, 1.0f);
}

} // namespace

void StepBeatFollower(BeatFollower& follower, int levelLeft, int levelRight, float frameTime) {
    // Gaps and chords go by steps, so fast games don't make more of them than usual ones.
    constexpr float mostLeft = 0.5f;
    follower.dueSteps += frameTime;
    if (follower.dueSteps < 1) {
        follower.beatFlag = false;
        follower.oscillator += follower.oscillatorStep * frameTime;
        return;
    }
    follower.dueSteps = std::min(follower.dueSteps - 1, mostLeft);
    const float stepTime = std::max(frameTime, 1.0f);

    // How far the music is from where it was.
    const int left = ValueOfLevel(follower, levelLeft);
    const int right = ValueOfLevel(follower, levelRight);
    int current = (left + right) / 2;
    follower.gap = std::abs(current - (follower.previousLeft + follower.previousRight) / 2);
    follower.smoothedLevel = (current + follower.smoothedLevel) / 2;
    if (follower.smoothedLevel < 0) {
        current = silentValue - current;
    }
    const int leftGap = std::abs(current - follower.previousLeft);
    const int rightGap = std::abs(current - follower.previousRight);
    follower.previousLeft = left;
    follower.previousRight = right;

    // The signals.
    StepChord(follower.chord1, follower.gap < follower.lowGap, chord1Bound);
    StepChord(follower.chord2, leftGap < follower.lowGap, chord2Bound);
    StepEnergy(follower, stepTime);
    follower.beatFlag = leftGap > follower.highGap || rightGap > follower.highGap;
    if (follower.beatFlag) {
        follower.oscillatorStep = -follower.oscillatorStep;
        follower.beatIndex = (follower.beatIndex + 1) % beatIndexCount;
        follower.beatTime += 1;
    }
    follower.oscillator += follower.oscillatorStep * frameTime;
}
