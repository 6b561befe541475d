#pragma once

// The seconds that effects and waves go by.

#include <cmath>

#include "engine/session/game_run.h"

// One frame later. Small steps get lost in large numbers, so it begins anew where all sines end a
// turn whose speeds are whole tenths: 355 / 113 is nearly pi.
inline float NextEffectSecond(float seconds, const GameRun& game) {
    constexpr float framesEachSecond = 60, wholeTurns = 2 * 355 * 10;
    return std::fmod(seconds + game.frameStepFactor / framesEachSecond, wholeTurns);
}
