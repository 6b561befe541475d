#pragma once

// A recording cut at its silences, such as one of spoken words, and new sounds put together from
// its parts.

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

constexpr int maxSilences = 512;

struct WavePart {
    int start = 0;
    int end = 0; // behind its last sample
};

struct WaveMemory {
    std::vector<int16_t> samples; // at the mixer's rate
    // The first entry is what stands before the first silence, so part d is entry d + 1. Scripts
    // can set any bounds.
    std::array<WavePart, maxSilences + 1> parts;
    int partCount = 0; // -1: the samples were freed
};

struct SilenceSettings {
    float silenceThreshold = 16; // only three larger samples in a row end a silence
    float silenceLength = 1024;  // of the shortest one, in samples
};

void BuildPartTable(WaveMemory& wave, const SilenceSettings& settings);

// In a list of parts these stand for pauses.
constexpr int longPausePart = 555;
constexpr int shortPausePart = 666;

// The parts of the list, up to its first negative number, each followed by a gap of so many silent
// samples. The factor makes them louder or softer. No value: the list names a part that can't be,
// or the sound would be longer than an hour.
std::optional<std::vector<int16_t>> ComposeWave(const WaveMemory& wave,
                                                std::span<const int32_t> list, int gap,
                                                float factor);
