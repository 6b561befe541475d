#pragma once

// Sounds that lie in memory whole, each with its volume, pan and play position.

#include <array>
#include <atomic>
#include <cstdint>
#include <span>
#include <vector>

#include "engine/sound/mixing_pass.h"

constexpr int maxSoundSlots = 512;

// Both threads change it, always as a whole.
struct alignas(8) SoundCursor {
    uint32_t position = 0; // the next sample
    uint16_t playing = 0;
    uint16_t looping = 0;
};

struct SoundSlot {
    int index = -1;               // its place in the table; -1: the slot is free
    std::vector<int16_t> samples; // one channel; the output reads them only while they play
    size_t seamLength = 0;        // the last samples, which lead to the first: only loops play them
    std::atomic<SoundCursor> cursor;
    std::atomic<int> volume = 0; // hundredths of a decibel, from -10000 (silence) to 0
    std::atomic<int> pan = 0;    // by as much the other side is weakened; negative: to the left
    // How loud the output's thread plays both sides at the moment: they glide to volume and pan.
    std::array<float, 2> gains = {};
};

struct SoundSlots {
    bool soundReady = false; // the output is open
    std::array<SoundSlot, maxSoundSlots> soundSlots;
    MixingPassCounter passes = 0;
};

// Takes the lowest free slot for a silent sound of so many bytes, two for a sample. Null: the
// output is closed, all slots are taken, or the sound would be empty or longer than an hour.
[[nodiscard]] SoundSlot* CreateSoundBuffer(SoundSlots& slots, int64_t byteCount);
// Copies as many samples as fit to the start of a sound that has not played yet.
void FillSoundBuffer(SoundSlot& slot, std::span<const int16_t> samples);
// Both in one step.
[[nodiscard]] SoundSlot* CreateSoundFromSamples(SoundSlots& slots,
                                                std::span<const int16_t> samples);

// A sound that stands within its first half second goes on from there; one further on starts over.
void PlaySoundSlot(SoundSlot& slot, bool loop);
// Also while it plays.
void RewindSound(SoundSlot& slot);
// The position is kept.
void StopSound(SoundSlot& slot);
bool IsSoundPlaying(const SoundSlot& slot);

// From 0 to 1. Half the volume is 14 decibels less.
void SetSoundVolume(SoundSlot& slot, float volume);
// 0: left, 0.5: centre, 1: right.
void SetSoundPan(SoundSlot& slot, float pan);

// Stops the sound and gives its slot back.
void FreeSound(SoundSlots& slots, SoundSlot& slot);

// For the output's thread: adds the next frames of all sounds that play.
void MixSoundSlots(SoundSlots& slots, std::span<float> frames);
