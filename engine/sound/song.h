#pragma once

// A module being played, tick by tick. A row of a pattern lasts some ticks: at the first its notes
// start, and at each its effects change pitch and volume a little. Nothing here allocates.

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "engine/sound/music_module.h"
#include "engine/sound/samples.h"

// As MOD and XM files number them. S3M files have letters for them.
enum class Effect {
    Arpeggio = 0,
    SlideUp = 1,
    SlideDown = 2,
    TonePorta = 3,
    Vibrato = 4,
    TonePortaAndVolumeSlide = 5,
    VibratoAndVolumeSlide = 6,
    Tremolo = 7,
    SampleOffset = 9,
    VolumeSlide = 10,
    PositionJump = 11,
    SetVolume = 12,
    PatternBreak = 13,
    Extended = 14, // the parameter's high half says which
    SetSpeed = 15,
    GlobalVolume = 16,
    GlobalVolumeSlide = 17,
    S3mSpecial = 20, // as Extended
    S3mTempo = 33,
    None = 666,
};

// A is 1.
Effect S3mEffectCode(int letter);

// A cell with the effect in the numbers above.
struct ChannelCommand {
    int note = noNote;
    int instrument = 0;
    int volume = 0;
    Effect effect = Effect::None;
    int parameter = 0;
    int x = 0; // the parameter's high half
    int y = 0; // and its low half
};

// Swings pitch or volume.
struct ChannelOscillator {
    int depth = 0;
    int speed = 0;
    int phase = 0; // 64 for a whole swing
};

// What a slide of the pitch does with each tick, and in S3M songs with each row and fourth tick.
struct PitchSlide {
    int speed = 0;
    int fine = 0;
    int extraFine = 0;
};

// Places in a sample are counted in 2^32nds of a value, so that long samples stay in tune.
constexpr int samplePositionBits = 32;

struct MusicChannel {
    ChannelCommand command; // of the current row

    // What sounds.
    int instrument = 0; // 0: none
    int note = 0;
    int finetune = 0;
    int period = 0; // 0: silent
    int volume = 0;
    uint64_t position = 0;
    float pan = 0.5f; // the share that goes to the left

    // What vibrato, tremolo and the arpeggio of XM songs make of that for one tick.
    int outputPeriod = 0;
    int volumeSwing = 0;

    // What effects remember.
    int volumeSlide = 0;
    int fineVolume = 0;
    PitchSlide slideUp;
    PitchSlide slideDown;
    int extraFineCounter = 0;
    int tonePortaSpeed = 0;
    int tonePortaTarget = 0;
    ChannelOscillator vibrato;
    ChannelOscillator tremolo;
    int arpeggioStep = 0;
    int loopRow = 0; // where the channel's pattern loops start
    int loopCounter = 0;
    int noteCutTick = -1;
    int noteDelayTick = -1; // the channel is silent before it
    int savedVolume = 0;    // during a note delay

    // Only in XM songs.
    int sampleIndex = 0;
    int fadeVolume = 0; // 65,536 when the note starts
    int fadeoutStep = 0;
    int envelopeTick = 0;
};

constexpr int maxFramesPerTick = SOUND_RATE * 5 / (2 * slowestTempo);

struct Song {
    const MusicModule* module = nullptr;
    float musicVolume = 1;

    int orderPosition = 0; // always one with a pattern
    int row = 0;
    int tick = 0;
    int speed = defaultSpeed; // ticks in a row
    float ticksPerSecond = 0;
    int framesPerTick = 0;
    int patternDelay = 0;         // how often the row is still played
    std::optional<int> loopStart; // the row that a pattern loop goes back to after this one
    bool patternEnded = false;    // a pattern has run past its last row
    bool songEnded = false;       // it went on at its first position

    int globalVolume = fullMusicVolume;
    int globalVolumeSlide = 0;
    std::array<int, 257> sampleFinetunes = {}; // MOD and S3M; an effect can change them
    std::array<MusicChannel, maxMusicChannels> channels;
    std::array<int16_t, 2 * maxFramesPerTick> tickFrames;
};

// Silences the channels and goes to a position of the module, which must outlast the playing.
void StartSong(Song& song, const MusicModule& module, int orderPosition = 0);

// Returns the frames of the next tick, which last until the next call.
std::span<const int16_t> PlayTick(Song& song);

// The value of an instrument's envelope so many ticks after its note started, from 0 to 1.
float XmVolumeEnvelope(const XmInstrument& instrument, int tick);
float XmPanEnvelope(const XmInstrument& instrument, int tick);
