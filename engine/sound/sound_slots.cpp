#include "engine/sound/sound_slots.h"

#include <algorithm>
#include <cassert>
#include <cmath>

#include "engine/sound/samples.h"
#include "platform/basics/convert.h"
#include "platform/basics/free_memory.h"

namespace {

static_assert(std::atomic<SoundCursor>::is_always_lock_free);

constexpr int silentVolume = -10000;
constexpr int fullPan = 10000;
constexpr uint32_t lastResumedPosition = SOUND_RATE / 2;

float GainOf(int hundredthsOfDecibel) {
    return hundredthsOfDecibel <= silentVolume
               ? 0
               : std::pow(10.0f, static_cast<float>(hundredthsOfDecibel) / 2000);
}

template <class Change>
void ChangeCursor(SoundSlot& slot, Change change) {
    SoundCursor old = slot.cursor;
    while (!slot.cursor.compare_exchange_weak(old, change(old))) {
    }
}

std::array<float, 2> WantedGains(const SoundSlot& slot) {
    const float gain = GainOf(slot.volume) / fullSampleScale;
    const int pan = slot.pan;
    return {gain * GainOf(std::min(0, -pan)), gain * GainOf(std::min(0, pan))};
}

// Games set volume and pan a few times in a second: steps of them would crackle.
void GlideGains(std::array<float, 2>& gains, const std::array<float, 2>& wanted) {
    constexpr float share = 1 / (0.02f * SOUND_RATE); // most of the way in 20 ms
    for (size_t side = 0; side < gains.size(); side++) {
        gains[side] += (wanted[side] - gains[side]) * share;
    }
}

bool AreSameGains(const std::array<float, 2>& a, const std::array<float, 2>& b) {
    constexpr float unheard = 1e-4f / fullSampleScale;
    return std::abs(a[0] - b[0]) < unheard && std::abs(a[1] - b[1]) < unheard;
}

// Returns where the sound stands afterwards.
SoundCursor MixSound(SoundSlot& slot, SoundCursor cursor, std::span<float> frames) {
    const std::array<float, 2> wanted = WantedGains(slot);
    std::array<float, 2> gains = slot.gains;
    if (cursor.position == 0 || AreSameGains(gains, wanted)) {
        gains = wanted;
    }
    const bool isGliding = gains != wanted;
    const size_t end = slot.samples.size() - (cursor.looping != 0 ? 0 : slot.seamLength);
    while (cursor.playing != 0 && frames.size() >= 2) {
        // A loop that is played once from now on can stand in its seam.
        const size_t count =
            std::min(frames.size() / 2, end - std::min<size_t>(cursor.position, end));
        const int16_t* samples = &slot.samples[cursor.position];
        for (size_t i = 0; i < count; i++) {
            frames[2 * i] += samples[i] * gains[0];
            frames[2 * i + 1] += samples[i] * gains[1];
            if (isGliding) {
                GlideGains(gains, wanted);
            }
        }
        frames = frames.subspan(2 * count);
        cursor.position += static_cast<uint32_t>(count);
        if (cursor.position >= end) {
            cursor.position = 0;
            cursor.playing = cursor.looping;
        }
    }
    slot.gains = gains;
    return cursor;
}

} // namespace

SoundSlot* CreateSoundBuffer(SoundSlots& slots, int64_t byteCount) {
    const int64_t sampleCount = byteCount / 2;
    const auto slot = std::ranges::find(slots.soundSlots, -1, &SoundSlot::index);
    if (!slots.soundReady || slot == slots.soundSlots.end() || sampleCount < 1 ||
        sampleCount > maxSoundSamples) {
        return nullptr;
    }
    slot->index = static_cast<int>(slot - slots.soundSlots.begin());
    slot->samples.assign(static_cast<size_t>(sampleCount), 0);
    slot->seamLength = 0;
    slot->volume = 0;
    slot->pan = 0;
    return &*slot;
}

void FillSoundBuffer(SoundSlot& slot, std::span<const int16_t> samples) {
    assert(!IsSoundPlaying(slot));
    std::copy_n(samples.begin(), std::min(samples.size(), slot.samples.size()),
                slot.samples.begin());
}

SoundSlot* CreateSoundFromSamples(SoundSlots& slots, std::span<const int16_t> samples) {
    SoundSlot* slot = CreateSoundBuffer(slots, static_cast<int64_t>(samples.size_bytes()));
    if (slot != nullptr) {
        FillSoundBuffer(*slot, samples);
    }
    return slot;
}

void PlaySoundSlot(SoundSlot& slot, bool loop) {
    if (slot.index < 0) {
        return;
    }
    ChangeCursor(slot, [loop](SoundCursor old) {
        return SoundCursor{old.position > lastResumedPosition ? 0 : old.position, 1, loop};
    });
}

void RewindSound(SoundSlot& slot) {
    ChangeCursor(slot, [](SoundCursor old) { return SoundCursor{0, old.playing, old.looping}; });
}

void StopSound(SoundSlot& slot) {
    ChangeCursor(slot, [](SoundCursor old) { return SoundCursor{old.position, 0, 0}; });
}

bool IsSoundPlaying(const SoundSlot& slot) {
    return slot.cursor.load().playing != 0;
}

void SetSoundVolume(SoundSlot& slot, float volume) {
    slot.volume =
        TruncateToRange(std::floor(2000 * std::log(double{volume}) + 0.5), silentVolume, 0);
}

void SetSoundPan(SoundSlot& slot, float pan) {
    if (!std::isnan(pan)) {
        slot.pan = TruncateToRange(pan * (2 * fullPan) - fullPan, -fullPan, fullPan);
    }
}

void FreeSound(SoundSlots& slots, SoundSlot& slot) {
    slot.cursor = SoundCursor();
    WaitForMixingPass(slots.passes);
    FreeMemory(slot.samples);
    slot.index = -1;
}

void MixSoundSlots(SoundSlots& slots, std::span<float> frames) {
    const MixingPass pass(slots.passes);
    for (SoundSlot& slot : slots.soundSlots) {
        SoundCursor before = slot.cursor;
        if (before.playing != 0) {
            // If the sound was stopped or started over meanwhile, that holds.
            const SoundCursor after = MixSound(slot, before, frames);
            slot.cursor.compare_exchange_strong(before, after);
        }
    }
}
