#pragma once

// The sounds of the island, computed as WAV files.

#include <cstdint>
#include <string>
#include <vector>

struct SoundFile {
    std::string name;
    std::vector<uint8_t> bytes;
};
std::vector<SoundFile> MakeIslandSounds();
