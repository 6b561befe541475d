#include "engine/sound/periods.h"

#include <algorithm>
#include <array>
#include <climits>
#include <cmath>
#include <cstdlib>

namespace {

// Periods an eighth of a semitone apart; note 0 has the ninth.
const std::array<int, 128> periodSteps = [] {
    std::array<int, 128> steps;
    for (size_t i = 0; i < steps.size(); i++) {
        steps[i] = static_cast<int>(std::lround(15356 * std::exp2(static_cast<double>(i) / -96)));
    }
    return steps;
}();

int TablePeriod(int note, int finetune) {
    return note >= 0 && note < tableNoteCount ? PeriodFromNote(note, 8 * finetune) : 0;
}

} // namespace

int PeriodFromNote(int note, int finetune) {
    note = std::max(note, 0);
    const int octave = note / 12;
    const int step = 8 + 8 * (note % 12) + (finetune >> 4);
    const float share = static_cast<float>(finetune & 15) / 16;
    const auto below = static_cast<float>(4 * periodSteps[step] >> octave);
    const auto above = static_cast<float>(4 * periodSteps[step + 1] >> octave);
    return static_cast<int>((1 - share) * below + share * above);
}

int ModPeriod(int note, int finetune) {
    return TablePeriod(note, finetune) / 4;
}

int S3mPeriod(int note, int finetune) {
    return TablePeriod(note, finetune) / 2;
}

int NoteFromModPeriod(int filePeriod) {
    int nearest = -1;
    int nearestDistance = 3; // too far
    for (int note = 0; note < tableNoteCount && filePeriod > 0; note++) {
        const int distance = std::abs(filePeriod - ModPeriod(note, 0) / 2);
        if (distance < nearestDistance) {
            nearest = note;
            nearestDistance = distance;
        }
    }
    return nearest;
}

S3mTuning TuningFromC2Spd(uint32_t c2Spd) {
    constexpr uint32_t s3mClock = 14317056;
    constexpr int noteWithoutOffset = 36;
    S3mTuning nearest;
    int nearestDistance = INT_MAX;
    for (int finetune = -7; finetune <= 7 && c2Spd > 0; finetune++) {
        for (int note = 0; note < tableNoteCount; note++) {
            const int distance =
                std::abs(static_cast<int>(s3mClock / c2Spd) - S3mPeriod(note, finetune));
            if (distance < nearestDistance) {
                nearest = {finetune, note - noteWithoutOffset};
                nearestDistance = distance;
            }
        }
    }
    return nearest;
}
