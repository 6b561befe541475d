#pragma once

// Turns an Ogg Vorbis file in memory into stereo frames of one rate, piece by piece.

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "engine/io/shared_bytes.h"
#include "engine/sound/samples.h"

struct OggVorbis_File;

// What the library reads the file from.
struct OggMemorySource {
    SharedBytes data;
    size_t position = 0;
};

class OggDecoder {
public:
    // The frames have the mixer's rate, or that of the file's start. Null: the data is no Ogg
    // Vorbis.
    static std::unique_ptr<OggDecoder> Open(const SharedBytes& data, bool keepsRate = false);
    ~OggDecoder();

    // The next frames, which last until the next call. None: the file has ended, or is damaged.
    std::span<const int16_t> Decode();
    bool Failed() const { return failed; }
    int Rate() const { return rate; }
    // Goes on with the first frame, without a gap.
    [[nodiscard]] bool Rewind();

private:
    using Frame = std::array<float, 2>;
    void AddFrame(Frame frame, long fileRate);

    OggMemorySource source;
    std::unique_ptr<OggVorbis_File> file; // null: not open
    bool failed = false;
    std::vector<int16_t> frames;
    int rate = SOUND_RATE;
    // The next frame of ours lies between the file's last frame and its coming one. Divided by our
    // rate, the phase is the share of the way.
    Frame last = {};
    long phase = 0;
};
