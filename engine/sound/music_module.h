#pragma once

// A tracker song from a MOD, S3M or XM file: patterns of notes and effects, the order in which they
// are played, and the samples that the notes sound with. Playing doesn't change it.

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "engine/io/shared_bytes.h"

constexpr int maxMusicChannels = 32;
constexpr int fullMusicVolume = 64; // of samples, channels, envelopes and the whole song
constexpr int defaultSpeed = 6;     // ticks in a row
constexpr int defaultTempo = 125;   // beats a minute
constexpr int slowestTempo = 32;

constexpr int noNote = -1;
constexpr int xmKeyOff = 97;
constexpr uint8_t s3mNoVolume = 255;

enum class ModuleFormat { Mod, S3m, Xm };

// What one channel does in one row.
struct PatternCell {
    int16_t note = noNote;  // twelve in an octave; MOD and S3M from 0, XM from 1
    int16_t period = 0;     // MOD: the note as the file has it
    uint8_t instrument = 0; // 0: none
    uint8_t volume = 0;     // S3M and XM: the volume column as the file has it
    uint8_t effect = 0;     // S3M: the letter's number, A is 1
    uint8_t parameter = 0;  // of a pattern break: the row, no longer in decimal digits
};

struct ModulePattern {
    int rowCount = 0;
    std::vector<PatternCell> cells; // row after row, one for each of the module's channels
};

// A sample as it is mixed: `length` values, and one more to interpolate towards. A loop ends with
// the last of them; one that goes to and fro is laid out as a forward loop of twice the length.
struct SampleWave {
    std::vector<int16_t> data;
    int length = 0;
    int loopLength = 0; // 0: no loop
};

// Of MOD and S3M files.
struct ModuleSample {
    std::string name;
    SampleWave wave;
    int finetune = 0; // -8 to 7
    int volume = 0;
    int noteOffset = 0; // S3M: already added to the notes in the patterns
};

struct XmSample {
    SampleWave wave;
    int volume = 0;
    int finetune = 0; // 128ths of a semitone
    int pan = 0;      // 0 to 255
    int relativeNote = 0;
};

struct XmEnvelope {
    struct Point {
        int tick = 0;
        int value = 0; // 0 to 64
    };
    static constexpr int on = 1, sustained = 2, looped = 4; // bits of the type

    std::array<Point, 12> points;
    int type = 0;
    // Numbers of points.
    int sustain = 0;
    int loopStart = 0;
    int loopEnd = 0;
};

struct XmInstrument {
    std::string name;
    std::array<uint8_t, 96> sampleOfNote = {}; // may name samples that aren't there
    XmEnvelope volumeEnvelope;
    XmEnvelope panEnvelope;
    int fadeout = 0; // 65,536ths of the volume that a note loses with each row
    std::vector<XmSample> samples;
};

struct MusicModule {
    ModuleFormat format = ModuleFormat::Mod;
    std::string title;
    int channelCount = 0;
    // The pattern for each position of the song; at least one exists. In S3M files numbers beyond
    // the patterns are markers, which are skipped.
    std::vector<uint8_t> orders;
    std::vector<ModulePattern> patterns;
    // By the numbers that cells have for them, so the first is empty.
    std::vector<ModuleSample> samples;
    std::vector<XmInstrument> instruments;
    int instrumentCount = 0; // 0 in MOD files
    int initialSpeed = defaultSpeed;
    int initialTempo = defaultTempo;
    std::array<float, maxMusicChannels> channelPans = {}; // the share that goes to the left
};

bool IsS3mData(const SharedBytes& data);
bool IsXmData(const SharedBytes& data);
// The channels that a MOD file's tag stands for, and 256 more if its song has 256 positions. 0: it
// has no tag, like the oldest files.
int ModChannelsFromData(const SharedBytes& data);

// The content tells the format, not the name. No value: the file is refused, for a reason that goes
// on from its name: "is cut short".
std::optional<MusicModule> ReadMusicModule(const SharedBytes& data, std::string& reason);

// The pattern at a position of the song. Null: there is no such position, or it holds a marker.
const ModulePattern* PatternAt(const MusicModule& module, int orderPosition);
// Null: there is no such cell.
const PatternCell* CellAt(const MusicModule& module, int channel, int orderPosition, int row);
