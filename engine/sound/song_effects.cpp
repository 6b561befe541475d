#include "engine/sound/song_effects.h"

#include <algorithm>

namespace {

// Half a swing of vibrato and tremolo.
constexpr std::array<int, 32> halfSine = {0,   24,  49,  74,  97,  120, 141, 161, 180, 197, 212,
                                          224, 235, 244, 250, 253, 255, 253, 250, 244, 235, 224,
                                          212, 197, 180, 161, 141, 120, 97,  74,  49,  24};
constexpr int tremoloDivisor = 64;
constexpr float modClock = 14318181; // a period of 1 plays half as many values a second
constexpr uint64_t sampleOffsetUnit = uint64_t{256} << samplePositionBits;

int Swing(ChannelOscillator& oscillator, int divisor) {
    const int size = halfSine[oscillator.phase % 32] * oscillator.depth / divisor;
    const int swing = oscillator.phase < 32 ? size : -size;
    oscillator.phase = (oscillator.phase + oscillator.speed) % 64;
    return swing;
}

void RememberUnlessZero(int& memory, int value) {
    if (value != 0) {
        memory = value;
    }
}

// Each channel counts its own loops, also when several meet in a row.
void PlayPatternLoop(Song& song, MusicChannel& channel, int repeats) {
    if (repeats == 0) {
        channel.loopRow = song.row;
        return;
    }
    channel.loopCounter = channel.loopCounter != 0 ? channel.loopCounter - 1 : repeats;
    if (channel.loopCounter > 0) {
        song.loopStart = channel.loopRow;
    }
}

void SetUpExtendedEffect(Song& song, MusicChannel& channel) {
    const int y = channel.command.y;
    switch (ExtendedEffect{channel.command.x}) {
        case ExtendedEffect::PatternLoop:
            PlayPatternLoop(song, channel, y);
            break;
        case ExtendedEffect::FineVolumeUp:
            channel.fineVolume = y;
            break;
        case ExtendedEffect::FineVolumeDown:
            channel.fineVolume = -y;
            break;
        default:
            SetUpTiming(song, channel);
    }
}

void PlayFineSlide(MusicChannel& channel, const PitchScale& scale) {
    const int change = scale.slideFactor * channel.command.y;
    if (ExtendedEffect{channel.command.x} == ExtendedEffect::FineSlideUp) {
        SlidePeriod(channel, -change, scale.limits);
    } else if (ExtendedEffect{channel.command.x} == ExtendedEffect::FineSlideDown) {
        SlidePeriod(channel, change, scale.limits);
    }
}

} // namespace

void SetUpTiming(Song& song, MusicChannel& channel) {
    const int y = channel.command.y;
    switch (ExtendedEffect{channel.command.x}) {
        case ExtendedEffect::NoteCut:
            channel.noteCutTick = y;
            break;
        case ExtendedEffect::NoteDelay:
            channel.noteDelayTick = y;
            break;
        case ExtendedEffect::PatternDelay:
            song.patternDelay = song.patternDelay == 0 ? y + 1 : song.patternDelay;
            break;
        default:
            break;
    }
}

void SetUpModAndXmEffects(Song& song, MusicChannel& channel) {
    const ChannelCommand& command = channel.command;
    channel.fineVolume = 0;
    channel.volumeSlide = 0;
    switch (command.effect) {
        case Effect::SlideUp:
            RememberUnlessZero(channel.slideUp.speed, command.parameter);
            break;
        case Effect::SlideDown:
            RememberUnlessZero(channel.slideDown.speed, command.parameter);
            break;
        case Effect::Vibrato:
            SetUpOscillator(channel.vibrato, command);
            break;
        case Effect::VibratoAndVolumeSlide:
            channel.volumeSlide = VolumeSlideOf(command);
            break;
        case Effect::Tremolo:
            SetUpOscillator(channel.tremolo, command);
            break;
        case Effect::Extended:
            SetUpExtendedEffect(song, channel);
            break;
        case Effect::SetSpeed:
            if (command.parameter >= slowestTempo) {
                SetTempo(song, command.parameter);
            } else {
                song.speed = command.parameter;
            }
            break;
        default:
            break;
    }
}

void SetUpGlobalVolume(Song& song, const ChannelCommand& command) {
    if (command.effect == Effect::GlobalVolume) {
        song.globalVolume = std::min(command.parameter, fullMusicVolume);
    } else if (command.effect == Effect::GlobalVolumeSlide) {
        RememberUnlessZero(song.globalVolumeSlide, command.x != 0 ? command.x : -command.y);
    }
}

void SetUpOscillator(ChannelOscillator& oscillator, const ChannelCommand& command) {
    RememberUnlessZero(oscillator.depth, command.y);
    RememberUnlessZero(oscillator.speed, command.x);
    if (command.note != noNote) {
        oscillator.phase = 0;
    }
}

int VolumeSlideOf(const ChannelCommand& command) {
    return command.x != 0 && command.y != 0 ? 0 : command.x - command.y;
}

void RestartSample(MusicChannel& channel) {
    if (!IsTonePorta(channel.command.effect)) {
        channel.position = 0;
    }
}

void TakeSampleVolume(MusicChannel& channel, int sampleVolume) {
    const ChannelCommand& command = channel.command;
    if (command.effect == Effect::SetVolume) {
        channel.volume = command.parameter;
    } else if (command.instrument != 0 && command.effect != Effect::TonePortaAndVolumeSlide &&
               command.effect != Effect::VibratoAndVolumeSlide) {
        channel.volume = sampleVolume;
    }
}

void GoToPeriod(MusicChannel& channel, int period) {
    (IsTonePorta(channel.command.effect) ? channel.tonePortaTarget : channel.period) = period;
}

void TriggerEffects(const Song& song, MusicChannel& channel) {
    const ChannelCommand& command = channel.command;
    if (command.effect == Effect::TonePorta) {
        RememberUnlessZero(channel.tonePortaSpeed, command.parameter);
    } else if (command.effect == Effect::SampleOffset) {
        channel.position = static_cast<uint64_t>(command.parameter) * sampleOffsetUnit;
    } else if (command.effect == Effect::TonePortaAndVolumeSlide &&
               (command.parameter != 0 || song.module->format != ModuleFormat::S3m)) {
        channel.volumeSlide = VolumeSlideOf(command);
    }
}

void TriggerSampleNote(Song& song, MusicChannel& channel, PeriodOfNote periodOfNote) {
    const ChannelCommand& command = channel.command;
    if (command.note != noNote || command.instrument != 0) {
        RememberUnlessZero(channel.instrument, command.instrument);
        RestartSample(channel);
        channel.vibrato = {};
        const std::vector<ModuleSample>& samples = song.module->samples;
        const bool exists = channel.instrument < std::ssize(samples);
        TakeSampleVolume(channel, exists ? samples[channel.instrument].volume : 0);
        if (channel.instrument != 0) {
            channel.finetune = song.sampleFinetunes[channel.instrument];
            channel.note = command.note != noNote ? command.note : channel.note;
            GoToPeriod(channel, periodOfNote(channel.note, channel.finetune));
        }
    }
    TriggerEffects(song, channel);
}

const SampleWave* WaveOf(const Song& song, const MusicChannel& channel) {
    const MusicModule& module = *song.module;
    const SampleWave* wave = nullptr;
    if (channel.instrument < std::ssize(module.samples)) {
        wave = &module.samples[channel.instrument].wave;
    } else if (channel.instrument < std::ssize(module.instruments)) {
        const std::vector<XmSample>& samples = module.instruments[channel.instrument].samples;
        wave = channel.sampleIndex < std::ssize(samples) ? &samples[channel.sampleIndex].wave
                                                         : nullptr;
    }
    return wave != nullptr && wave->length > 0 ? wave : nullptr;
}

bool IsSounding(const Song& song, const MusicChannel& channel) {
    return channel.period > 0 && song.tick >= channel.noteDelayTick &&
           WaveOf(song, channel) != nullptr;
}

int NextArpeggioNote(MusicChannel& channel) {
    const std::array offsets = {0, channel.command.x, channel.command.y};
    return channel.note + offsets[channel.arpeggioStep++ % 3];
}

void SlidePeriod(MusicChannel& channel, int change, PeriodLimits limits) {
    channel.period = change < 0   ? std::max(channel.period + change, limits.lowest)
                     : change > 0 ? std::min(channel.period + change, limits.highest)
                                  : channel.period;
}

void PlayPortaAndVibrato(const Song& song, MusicChannel& channel, const PitchScale& scale) {
    const Effect effect = channel.command.effect;
    if (IsTonePorta(effect) && song.tick > 0 && channel.tonePortaTarget > 0) {
        const int step = scale.slideFactor * channel.tonePortaSpeed;
        channel.period += std::clamp(channel.tonePortaTarget - channel.period, -step, step);
    }
    channel.outputPeriod = channel.period;
    if (effect == Effect::Vibrato || effect == Effect::VibratoAndVolumeSlide) {
        channel.outputPeriod += scale.slideFactor * Swing(channel.vibrato, scale.vibratoDivisor);
    }
}

void PlayModAndXmEffects(const Song& song, MusicChannel& channel, const PitchScale& scale) {
    const ChannelCommand& command = channel.command;
    const int slideFactor = song.tick > 0 ? scale.slideFactor : 0;
    switch (command.effect) {
        case Effect::SlideUp:
            SlidePeriod(channel, -slideFactor * channel.slideUp.speed, scale.limits);
            break;
        case Effect::SlideDown:
            SlidePeriod(channel, slideFactor * channel.slideDown.speed, scale.limits);
            break;
        case Effect::Tremolo:
            channel.volumeSwing = Swing(channel.tremolo, tremoloDivisor);
            break;
        case Effect::VolumeSlide:
            channel.volumeSlide = VolumeSlideOf(command);
            break;
        case Effect::SetVolume:
            channel.volume = command.parameter;
            break;
        case Effect::Extended:
            if (song.tick == 0) {
                PlayFineSlide(channel, scale);
            }
            break;
        default:
            break;
    }
    PlayPortaAndVibrato(song, channel, scale);
}

void PlayGlobalVolumeSlide(Song& song, const ChannelCommand& command) {
    if (command.effect == Effect::GlobalVolumeSlide && song.tick > 0) {
        song.globalVolume =
            std::clamp(song.globalVolume + song.globalVolumeSlide, 0, fullMusicVolume);
    }
}

void ChangeVolume(MusicChannel& channel, int change) {
    channel.volume = std::clamp(channel.volume + change, 0, loudestChannelVolume);
}

int SwingingVolume(const MusicChannel& channel) {
    return std::clamp(channel.volume + channel.volumeSwing, 0, loudestChannelVolume);
}

Voice MakeSampleVoice(const Song& song, const MusicChannel& channel) {
    const int volume =
        static_cast<int>(static_cast<float>(SwingingVolume(channel)) * song.musicVolume);
    return {.valuesPerSecond = modClock / static_cast<float>(2 * channel.outputPeriod),
            .gain = static_cast<float>(volume * song.globalVolume) /
                    (fullMusicVolume * fullMusicVolume),
            .leftShare = channel.pan};
}
