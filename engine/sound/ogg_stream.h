#pragma once

// Music from an Ogg Vorbis file, decoded while it plays. The library allocates as it decodes, so a
// thread of the stream's own does that ahead of the output.

#include <atomic>
#include <cstdint>
#include <memory>
#include <span>
#include <string_view>

#include "engine/io/shared_bytes.h"
#include "engine/sound/mixing_pass.h"

struct OggPlayback;

struct OggStream {
    OggStream();
    ~OggStream();

    bool decodesAhead = true;       // false: the output can wait, and decodes what it needs itself
    std::atomic<bool> open = false; // also after the file's end, until StopOgg
    std::atomic<float> oggVolume = 1;
    std::unique_ptr<OggPlayback> playback;
    MixingPassCounter passes = 0;
};

// They return null when the music has started, and else a message.
[[nodiscard]] const char* OpenOggMemory(OggStream& stream, const SharedBytes& data, bool loop);

void StopOgg(OggStream& stream);

// Multiplies the samples; those that grow too large are clipped.
void SetOggVolume(OggStream& stream, float volume);

// For the output's thread: writes the next frames, silent ones where there are none.
void ReadOggBlock(OggStream& stream, std::span<int16_t> frames);
