// How XM songs play. Their instruments choose a sample by the note and shape it with envelopes.

#include <algorithm>
#include <cmath>
#include <optional>

#include "engine/sound/song_effects.h"

namespace {

constexpr PitchScale xmScale = {8, 128, xmPeriodLimits};
constexpr float xmClock = 28634112; // values a second at a period of 1
constexpr int fullFadeVolume = 65536;
constexpr int highestArpeggioNote = 127;
constexpr int silentInVolumeColumn = 0x10; // the volumes 0 to 64 start there

// No value: the tick lies between none of the points up to the last one given.
std::optional<float> Interpolate(const XmEnvelope& envelope, int tick, int lastPoint) {
    for (int i = 0; i < lastPoint; i++) {
        const XmEnvelope::Point from = envelope.points[i];
        const XmEnvelope::Point to = envelope.points[i + 1];
        if (from.tick <= tick && tick < to.tick) {
            const float share =
                static_cast<float>(tick - from.tick) / static_cast<float>(to.tick - from.tick);
            return static_cast<float>(from.value) +
                   static_cast<float>(to.value - from.value) * share;
        }
    }
    return std::nullopt;
}

// `outside` is what it gives beyond its points.
float EnvelopeValue(const XmEnvelope& envelope, int tick, bool looped, float outside) {
    const auto valueAt = [&](int point) {
        return static_cast<float>(envelope.points[point].value);
    };
    if ((envelope.type & XmEnvelope::sustained) != 0) {
        return Interpolate(envelope, tick, envelope.sustain).value_or(valueAt(envelope.sustain)) /
               fullMusicVolume;
    }
    const int loopStart = envelope.points[envelope.loopStart].tick;
    const int loopLength = envelope.points[envelope.loopEnd].tick - loopStart;
    if (looped && tick >= loopStart) {
        if (loopLength <= 0) {
            return valueAt(envelope.loopStart) / fullMusicVolume;
        }
        tick = loopStart + (tick - loopStart) % loopLength;
    }
    const auto value = Interpolate(envelope, tick, static_cast<int>(envelope.points.size()) - 1);
    return value ? *value / fullMusicVolume : outside;
}

void SetUpRow(Song& song, MusicChannel& channel) {
    SetUpGlobalVolume(song, channel.command);
    SetUpModAndXmEffects(song, channel);
}

void StartNote(const Song& song, MusicChannel& channel) {
    const std::vector<XmInstrument>& instruments = song.module->instruments;
    if (channel.instrument >= std::ssize(instruments)) {
        return;
    }
    const XmInstrument& instrument = instruments[channel.instrument];
    channel.sampleIndex = instrument.sampleOfNote[channel.command.note - 1];
    if (channel.sampleIndex >= std::ssize(instrument.samples)) {
        return;
    }
    const XmSample& sample = instrument.samples[channel.sampleIndex];
    TakeSampleVolume(channel, sample.volume);
    channel.finetune = sample.finetune;
    channel.note = channel.command.note + sample.relativeNote;
    GoToPeriod(channel, PeriodFromNote(channel.note, channel.finetune));
    if (!IsTonePorta(channel.command.effect)) {
        channel.fadeoutStep = instrument.fadeout;
    }
}

// Notes fade from their start, and a key that is let go ends them at once.
void TriggerNote(Song& song, MusicChannel& channel) {
    const ChannelCommand& command = channel.command;
    channel.fadeVolume = std::max(channel.fadeVolume - channel.fadeoutStep, 0);
    if (command.note == xmKeyOff) {
        channel.period = channel.instrument = channel.volume = 0;
    } else if (command.note != noNote) {
        channel.fadeVolume = fullFadeVolume;
        channel.envelopeTick = 0;
        channel.volumeSlide = 0;
        channel.instrument = command.instrument != 0 ? command.instrument : channel.instrument;
        RestartSample(channel);
        StartNote(song, channel);
    }
    TriggerEffects(song, channel);
}

void PlayEffects(Song& song, MusicChannel& channel) {
    const ChannelCommand& command = channel.command;
    const int columnVolume = command.volume - silentInVolumeColumn;
    if (columnVolume >= 0 && columnVolume <= fullMusicVolume) {
        channel.volume = columnVolume;
    }
    PlayGlobalVolumeSlide(song, command);
    if (IsSounding(song, channel)) {
        PlayModAndXmEffects(song, channel, xmScale);
        if (command.effect == Effect::Arpeggio && command.parameter != 0) {
            const int note = std::min(NextArpeggioNote(channel), highestArpeggioNote);
            channel.outputPeriod = PeriodFromNote(note, channel.finetune);
        }
    }
    ChangeVolume(channel, song.tick > 0 ? channel.volumeSlide : channel.fineVolume);
}

// A small step from the centre already moves much of the sound.
float LeftShare(float pan) {
    const float offset = std::sqrt(std::abs(pan - 0.5f) * 2) / 2;
    return pan >= 0.5f ? 0.5f + offset : 0.5f - offset;
}

Voice MakeVoice(const Song& song, const MusicChannel& channel) {
    const XmInstrument& instrument = song.module->instruments[channel.instrument];
    const float volume = XmVolumeEnvelope(instrument, channel.envelopeTick) *
                         static_cast<float>(SwingingVolume(channel)) * song.musicVolume *
                         static_cast<float>(channel.fadeVolume) /
                         (fullMusicVolume * fullFadeVolume);
    const float pan = instrument.panEnvelope.type == 0
                          ? static_cast<float>(instrument.samples[channel.sampleIndex].pan) / 255
                          : XmPanEnvelope(instrument, channel.envelopeTick);
    return {.valuesPerSecond = xmClock / static_cast<float>(channel.outputPeriod),
            .gain = volume * static_cast<float>(song.globalVolume) / fullMusicVolume,
            .leftShare = LeftShare(pan)};
}

} // namespace

const FormatRules xmRules = {SetUpRow, TriggerNote, PlayEffects, MakeVoice};

float XmVolumeEnvelope(const XmInstrument& instrument, int tick) {
    const XmEnvelope& envelope = instrument.volumeEnvelope;
    return envelope.type == 0
               ? 1
               : EnvelopeValue(envelope, tick, (envelope.type & XmEnvelope::looped) != 0, 0);
}

float XmPanEnvelope(const XmInstrument& instrument, int tick) {
    const XmEnvelope& envelope = instrument.panEnvelope;
    const bool looped =
        (envelope.type & (XmEnvelope::on | XmEnvelope::looped)) == XmEnvelope::looped;
    return EnvelopeValue(envelope, tick, looped, 0.5f);
}
