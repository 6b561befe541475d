#pragma once

// What all sound data has in common: signed 16-bit samples, 44,100 a second. A frame is a sample
// for the left side followed by one for the right.

#include <cstdint>

#include "platform/audio/audio.h"

constexpr int SOUND_RATE = audioSampleRate;

// Files with other rates are taken to be damaged.
constexpr int lowestFileRate = 1000;
constexpr int highestFileRate = 768000;

// An hour. Nothing longer is held in memory unpacked.
constexpr int maxSoundSamples = 3600 * SOUND_RATE;

// The size of a sample that the output plays as 1.
constexpr float fullSampleScale = 32768;

inline int16_t SampleFromUnsignedByte(uint8_t byte) {
    return static_cast<int16_t>((byte - 128) * 256);
}
