// Reads WAV files and brings them to the mixer's rate.

#include "engine/sound/sound_files.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    std::string reason;
    if (const auto sound = DecodeWavSound(std::vector(data, data + size), reason)) {
        ResampleTo44100(sound->samples, sound->rate);
    }
    return 0;
}
