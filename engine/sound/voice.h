#pragma once

// Adds one sample of a song, at some pitch, volume and pan, to the frames of a tick.

#include <cstdint>
#include <span>

#include "engine/sound/music_module.h"

struct Voice {
    float valuesPerSecond = 0;
    float gain = 0; // 0 to 1
    float leftShare = 0.5f;
};

// Plays the wave from the position, which it moves on by `step` values with each frame. A voice
// counts half, and sums end at -32767 and 32767. False: the wave has ended.
[[nodiscard]] bool MixVoice(const SampleWave& wave, const Voice& voice, float step,
                            uint64_t& position, std::span<int16_t> frames);

// A stretch of a wave in which it neither ends nor loops. Position and step count 2^32nds.
struct VoiceRun {
    const int16_t* values;
    uint64_t position;
    uint64_t step;
};
// The inner loop of MixVoice, and its plain form with the same results.
void MixVoiceRun(VoiceRun run, const Voice& voice, std::span<int16_t> frames);
void MixVoiceRunPlain(VoiceRun run, const Voice& voice, std::span<int16_t> frames);
