#pragma once

// Turns an Ogg Vorbis file in memory into stereo frames at the mixer's rate, piece by piece.

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "engine/io/shared_bytes.h"

struct OggVorbis_File;

// What the library reads the file from.
struct OggMemorySource {
    SharedBytes data;
    size_t position = 0;
};

class OggDecoder {
public:
    // Null: the data is no Ogg Vorbis.
    static std::unique_ptr<OggDecoder> Open(const SharedBytes& data);
    ~OggDecoder();

    // The next frames, which last until the next call. None: the file has ended, or is damaged.
    std::span<const int16_t> Decode();
    bool Failed() const { return failed; }
    // Goes on with the first frame, without a gap.
    [[nodiscard]] bool Rewind();

private:
    using Frame = std::array<float, 2>;
    void AddFrame(Frame frame, long rate);

    OggMemorySource source;
    std::unique_ptr<OggVorbis_File> file; // null: not open
    bool failed = false;
    std::vector<int16_t> frames;
    // The next frame of ours lies between the file's last frame and its coming one, after so many
    // 44,100ths of the way.
    Frame last = {};
    long phase = 0;
};
