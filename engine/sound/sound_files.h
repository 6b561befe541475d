#pragma once

// Sounds from WAV and Ogg Vorbis files. The content tells which it is, not the name. Whoever
// refuses a file gives a reason that goes on from its name: "is cut short".

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/io/shared_bytes.h"
#include "engine/sound/sound_slots.h"

// The channels of a file mixed into one, at the file's own rate.
struct DecodedSound {
    std::vector<int16_t> samples;
    int rate = 0;
};

// Takes whole numbers of 8 to 32 bits and floats of 32 or 64; no packed formats.
std::optional<DecodedSound> DecodeWavSound(const SharedBytes& data, std::string& reason);
std::optional<DecodedSound> DecodeOggSound(const SharedBytes& data, std::string& reason);

// Interpolates between neighbours. The first sample follows the last one, so that loops don't tick.
std::vector<int16_t> ResampleTo44100(std::span<const int16_t> samples, int rate);

// Null: the file is refused, or there is no slot for it.
[[nodiscard]] SoundSlot* LoadWavSound(SoundSlots& slots, const SharedBytes& data,
                                      std::string& reason);
[[nodiscard]] SoundSlot* LoadSoundFromMemory(SoundSlots& slots, const SharedBytes& data,
                                             std::string& reason);
