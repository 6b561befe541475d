#pragma once

// Small files of every format, and a mixer that plays into memory.

#include <cstdint>
#include <vector>

#include "engine/sound/mixer.h"

using Bytes = std::vector<uint8_t>;

struct WavContent {
    int rate = 44100;
    int channelCount = 1;
    int bits = 16;
    int encoding = 1;
    Bytes samples;
};
// With a chunk of an odd length before the samples, which readers have to step over.
Bytes MakeWav(const WavContent& content);
Bytes MakeWav(const std::vector<int16_t>& samples, int rate = 44100);

// A tone of 441 Hz at half the full size in the first channel; the others are silent.
Bytes MakeOgg(int rate, int channelCount, int frameCount, int serial = 1);

// The numbers as the format has them: a MOD note is a period, an S3M note has the octave in its
// high half.
struct TestCell {
    int row = 0;
    int note = 0; // 0: none
    int instrument = 0;
    int effect = 0;
    int parameter = 0;
    int volume = -1; // -1: none
    int channel = 0;
};
// One pattern of 64 rows and 4 channels, played at each position. Instrument 1 is a loop of 32
// values that are all 64 of 127, at a volume of 32.
Bytes MakeMod(const std::vector<TestCell>& cells, int positionCount = 1);
Bytes MakeS3m(const std::vector<TestCell>& cells, const Bytes& orders = {0});
Bytes MakeXm(const std::vector<TestCell>& cells, int fadeout = 0, int version = 0x0104);

// Plays so many frames of a mixer whose output is an AudioMemory; returns left and right in turn.
std::vector<float> PlayFrames(Mixer& mixer, int frameCount);
