// Reads MOD, S3M and XM songs and plays their first rows. The files that a run starts from decide
// which format it explores.

#include <memory>

#include "engine/sound/song.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    std::string reason;
    if (const auto module = ReadMusicModule(std::vector(data, data + size), reason)) {
        const auto song = std::make_unique<Song>();
        StartSong(*song, *module);
        for (int tick = 0; tick < 100; tick++) {
            song->musicVolume = tick % 25 == 1 ? 1 : 0; // silent ticks are quick
            PlayTick(*song);
        }
    }
    return 0;
}
