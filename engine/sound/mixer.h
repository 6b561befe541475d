#pragma once

// All that a program plays: sounds, a tracker song and an Ogg stream, added up for one output.
//
// One thread at a time steers the mixer. The output's thread mixes beside it, and neither takes a
// lock nor allocates; the fields that both use are atomic (see mixing_pass.h).

#include <atomic>
#include <cstdint>
#include <memory>

#include "engine/sound/music_player.h"
#include "engine/sound/ogg_stream.h"
#include "engine/sound/sound_slots.h"
#include "platform/audio/audio.h"

// How loud song and stream were together in the last 80 ms: the mean size of their samples.
struct MusicLevels {
    std::atomic<int> musicLevelLeft = 0;
    std::atomic<int> musicLevelRight = 0;
    // The stretch that is being measured.
    int64_t leftSum = 0;
    int64_t rightSum = 0;
    int frameCount = 0;
};

struct Mixer {
    explicit Mixer(std::unique_ptr<AudioOutput> audioOutput);
    ~Mixer();

    std::unique_ptr<AudioOutput> output; // a device, or AudioMemory for tests and files
    SoundSlots slots;
    MusicPlayer music;
    OggStream stream;
    MusicLevels levels;

    // For the games that share the mixer.
    int userCount = 0;                // those that want the output open
    const void* musicOwner = nullptr; // the one that chooses the song; null: none yet
};

// Opens the output, unless it is open. False: there is no sound device.
[[nodiscard]] bool InitSound(Mixer& mixer);

// Closes the output and frees all sounds, songs and the stream.
void ShutdownSound(Mixer& mixer);
