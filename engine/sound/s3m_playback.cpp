// How S3M songs play. Their slides keep their values from row to row.

#include "engine/sound/song_effects.h"

namespace {

constexpr PitchScale s3mScale = {2, 256, s3mPeriodLimits};

// As one half of a slide's parameter they say that the other half is meant so.
constexpr int fineMark = 15;
constexpr int extraFineMark = 14;

void SetUpPitchSlide(MusicChannel& channel, PitchSlide& slide) {
    const ChannelCommand& command = channel.command;
    if (command.x == fineMark && command.y != 0) {
        slide = {.fine = command.y};
    } else if (command.x == extraFineMark && command.y != 0) {
        slide = {.extraFine = command.y};
        channel.extraFineCounter = 0;
    } else if (command.parameter != 0) {
        slide = {.speed = command.parameter};
    }
}

void SetUpEffectWithParameter(Song& song, MusicChannel& channel) {
    const ChannelCommand& command = channel.command;
    switch (command.effect) {
        case Effect::SlideUp:
            SetUpPitchSlide(channel, channel.slideUp);
            break;
        case Effect::SlideDown:
            SetUpPitchSlide(channel, channel.slideDown);
            break;
        case Effect::Vibrato:
            SetUpOscillator(channel.vibrato, command);
            break;
        case Effect::VibratoAndVolumeSlide:
            channel.volumeSlide = VolumeSlideOf(command);
            break;
        case Effect::SetSpeed:
            song.speed = command.parameter;
            break;
        case Effect::S3mTempo:
            if (command.parameter >= slowestTempo) {
                SetTempo(song, command.parameter);
            }
            break;
        case Effect::S3mSpecial:
            if (ExtendedEffect{command.x} == ExtendedEffect::SetPan) {
                channel.pan = static_cast<float>(command.y) / 15;
            }
            SetUpTiming(song, channel);
            break;
        default:
            break;
    }
}

void SetUpRow(Song& song, MusicChannel& channel) {
    if (channel.command.parameter != 0) {
        SetUpEffectWithParameter(song, channel);
    }
    SetUpGlobalVolume(song, channel.command);
    // A note beyond the highest one is how a file ends the note before.
    if (channel.command.note >= tableNoteCount) {
        channel.command.note = noNote;
        channel.noteCutTick = 0;
    }
}

void TriggerNote(Song& song, MusicChannel& channel) {
    TriggerSampleNote(song, channel, S3mPeriod);
}

int NextSlideStep(const Song& song, MusicChannel& channel, const PitchSlide& slide) {
    const int step = song.tick > 0 ? s3mScale.slideFactor * slide.speed : slide.fine;
    const int extraFine = channel.extraFineCounter == 0 ? slide.extraFine : 0;
    channel.extraFineCounter = (channel.extraFineCounter + 1) % 4;
    return step + extraFine;
}

// Returns what it adds to the volume at this tick.
int PlayVolumeSlide(const Song& song, MusicChannel& channel) {
    const ChannelCommand& command = channel.command;
    int fine = 0;
    if (command.x == fineMark && command.y != 0) {
        fine = -command.y;
    } else if (command.y == fineMark && command.x != 0) {
        fine = command.x;
    } else if (command.parameter != 0) {
        channel.volumeSlide = VolumeSlideOf(command);
    }
    return channel.volumeSlide + (song.tick == 0 ? fine : 0);
}

// Returns what they add to the volume at this tick.
int PlaySoundingEffects(const Song& song, MusicChannel& channel) {
    int volumeChange = 0;
    switch (channel.command.effect) {
        case Effect::Arpeggio:
            if (channel.command.parameter != 0) {
                channel.period = S3mPeriod(NextArpeggioNote(channel), channel.finetune);
            }
            break;
        case Effect::SlideUp:
            SlidePeriod(channel, -NextSlideStep(song, channel, channel.slideUp), s3mScale.limits);
            break;
        case Effect::SlideDown:
            SlidePeriod(channel, NextSlideStep(song, channel, channel.slideDown), s3mScale.limits);
            break;
        case Effect::VolumeSlide:
            volumeChange = PlayVolumeSlide(song, channel);
            break;
        case Effect::TonePortaAndVolumeSlide:
        case Effect::VibratoAndVolumeSlide:
            volumeChange = song.tick > 0 ? channel.volumeSlide : 0;
            break;
        default:
            break;
    }
    PlayPortaAndVibrato(song, channel, s3mScale);
    return volumeChange;
}

void PlayEffects(Song& song, MusicChannel& channel) {
    if (channel.command.volume != s3mNoVolume) {
        channel.volume = channel.command.volume;
    }
    PlayGlobalVolumeSlide(song, channel.command);
    ChangeVolume(channel, IsSounding(song, channel) ? PlaySoundingEffects(song, channel) : 0);
}

} // namespace

const FormatRules s3mRules = {SetUpRow, TriggerNote, PlayEffects, MakeSampleVoice};

Effect S3mEffectCode(int letter) {
    struct Code {
        char letter;
        Effect effect;
    };
    constexpr Code codes[] = {
        {'A', Effect::SetSpeed},
        {'B', Effect::PositionJump},
        {'C', Effect::PatternBreak},
        {'D', Effect::VolumeSlide},
        {'E', Effect::SlideDown},
        {'F', Effect::SlideUp},
        {'G', Effect::TonePorta},
        {'H', Effect::Vibrato},
        {'J', Effect::Arpeggio},
        {'K', Effect::VibratoAndVolumeSlide},
        {'L', Effect::TonePortaAndVolumeSlide},
        {'O', Effect::SampleOffset},
        {'S', Effect::S3mSpecial},
        {'T', Effect::S3mTempo},
        {'V', Effect::GlobalVolume},
        {'W', Effect::GlobalVolumeSlide},
    };
    for (const Code& code : codes) {
        if (code.letter - 'A' + 1 == letter) {
            return code.effect;
        }
    }
    return Effect::None;
}
