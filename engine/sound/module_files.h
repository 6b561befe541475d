#pragma once

// The readers behind ReadMusicModule, and what they share.

#include "engine/sound/file_fields.h"
#include "engine/sound/music_module.h"

constexpr int usualRowCount = 64;
constexpr int maxModulePatterns = 256;

std::optional<MusicModule> ReadModFile(const SharedBytes& data, std::string& reason);
std::optional<MusicModule> ReadS3mFile(const SharedBytes& data, std::string& reason);
std::optional<MusicModule> ReadXmFile(const SharedBytes& data, std::string& reason);

ModulePattern MakeEmptyPattern(int rowCount, int channelCount, PatternCell emptyCell = {});

// Files hold the row of a pattern break as two decimal digits.
inline uint8_t RowOfPatternBreak(uint8_t parameter) {
    return static_cast<uint8_t>((parameter >> 4) * 10 + (parameter & 15));
}

// How many of a sample's values the file holds from here on. Many songs lack the end of their last
// sample and play well; one that lacks all of a sample fails the stream.
size_t StoredValueCount(MemoryReadStream& stream, size_t valueCount, size_t valueSize);

struct SampleLoop {
    size_t start = 0;
    size_t length = 0; // 0: no loop
    bool pingPong = false;
};

// A loop that reaches beyond the values is shortened.
SampleWave MakeSampleWave(std::vector<int16_t> values, SampleLoop loop);

// MOD and S3M files say "no loop" with a length of 2, too.
inline SampleLoop ModSampleLoop(size_t start, size_t length) {
    return {start, length == 2 ? 0 : length};
}
