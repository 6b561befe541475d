#pragma once

// The steps of a tick that differ by format, and the effects that the formats share.

#include "engine/sound/periods.h"
#include "engine/sound/song.h"
#include "engine/sound/voice.h"

// What PlayTick calls for each channel, in this order.
struct FormatRules {
    // At a row's first tick.
    void (*setUpRow)(Song& song, MusicChannel& channel);
    void (*triggerNote)(Song& song, MusicChannel& channel);
    // At every tick.
    void (*playEffects)(Song& song, MusicChannel& channel);
    Voice (*makeVoice)(const Song& song, const MusicChannel& channel);
};
extern const FormatRules modRules;
extern const FormatRules s3mRules;
extern const FormatRules xmRules;

// The high half of the parameter of Effect::Extended and Effect::S3mSpecial.
enum class ExtendedEffect {
    FineSlideUp = 1,
    FineSlideDown = 2,
    SetFinetune = 5,
    PatternLoop = 6,
    SetPan = 8,
    FineVolumeUp = 10,
    FineVolumeDown = 11,
    NoteCut = 12,
    NoteDelay = 13,
    PatternDelay = 14,
};

constexpr int loudestChannelVolume = 63;

inline bool IsTonePorta(Effect effect) {
    return effect == Effect::TonePorta || effect == Effect::TonePortaAndVolumeSlide;
}

// ---- The song

void SetTempo(Song& song, int beatsPerMinute);

// ---- At a row's first tick

// Note cut, note delay and pattern delay: the extended effects of all formats.
void SetUpTiming(Song& song, MusicChannel& channel);
// The effects of both MOD and XM songs.
void SetUpModAndXmEffects(Song& song, MusicChannel& channel);
// The effects of both S3M and XM songs.
void SetUpGlobalVolume(Song& song, const ChannelCommand& command);
void SetUpOscillator(ChannelOscillator& oscillator, const ChannelCommand& command);

// What the command's parameter adds to the volume with each tick.
int VolumeSlideOf(const ChannelCommand& command);

// Starts the sample anew and takes its volume, each unless the command goes on with the old note.
void RestartSample(MusicChannel& channel);
void TakeSampleVolume(MusicChannel& channel, int sampleVolume);
// Sounds the period at once, or lets a tone porta slide there.
void GoToPeriod(MusicChannel& channel, int period);
// The effects that work with and without a note: porta speed, its volume slide, sample offset.
void TriggerEffects(const Song& song, MusicChannel& channel);

// The whole trigger of MOD and S3M songs.
using PeriodOfNote = int (*)(int note, int finetune);
void TriggerSampleNote(Song& song, MusicChannel& channel, PeriodOfNote periodOfNote);

// ---- At every tick

// How strong the effects on the pitch are in a format.
struct PitchScale {
    int slideFactor;
    int vibratoDivisor;
    PeriodLimits limits;
};

// Effects on the pitch only work while the channel has something to play.
bool IsSounding(const Song& song, const MusicChannel& channel);
// The note that an arpeggio has at this tick.
int NextArpeggioNote(MusicChannel& channel);
void SlidePeriod(MusicChannel& channel, int change, PeriodLimits limits);
// Tone porta and vibrato. It sets the output period, so it comes after all else that changes pitch.
void PlayPortaAndVibrato(const Song& song, MusicChannel& channel, const PitchScale& scale);
// All effects of both MOD and XM songs, for a channel that sounds.
void PlayModAndXmEffects(const Song& song, MusicChannel& channel, const PitchScale& scale);
void PlayGlobalVolumeSlide(Song& song, const ChannelCommand& command);
void ChangeVolume(MusicChannel& channel, int change);

// The channel's volume with its tremolo, from 0 to 63.
int SwingingVolume(const MusicChannel& channel);
// The voice of MOD and S3M songs.
Voice MakeSampleVoice(const Song& song, const MusicChannel& channel);
// What the channel plays; null: nothing.
const SampleWave* WaveOf(const Song& song, const MusicChannel& channel);
