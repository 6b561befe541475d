// How MOD songs play.

#include "engine/sound/song_effects.h"

namespace {

constexpr PitchScale modScale = {2, 256, modPeriodLimits};

void SetUpRow(Song& song, MusicChannel& channel) {
    const ChannelCommand& command = channel.command;
    if (command.effect == Effect::Extended) {
        // Fine slides share their memory with the plain ones.
        if (ExtendedEffect{command.x} == ExtendedEffect::FineSlideUp) {
            channel.slideUp.speed = command.y;
        } else if (ExtendedEffect{command.x} == ExtendedEffect::FineSlideDown) {
            channel.slideDown.speed = command.y;
        }
    }
    SetUpModAndXmEffects(song, channel);
}

void TriggerNote(Song& song, MusicChannel& channel) {
    if (channel.command.note != noNote || channel.command.instrument != 0) {
        channel.volumeSlide = 0;
    }
    TriggerSampleNote(song, channel, ModPeriod);
}

void PlayEffects(Song& song, MusicChannel& channel) {
    const ChannelCommand& command = channel.command;
    if (IsSounding(song, channel)) {
        if (command.effect == Effect::Arpeggio && command.parameter != 0) {
            channel.period = ModPeriod(NextArpeggioNote(channel), channel.finetune);
        } else if (command.effect == Effect::Extended &&
                   ExtendedEffect{command.x} == ExtendedEffect::SetFinetune) {
            song.sampleFinetunes[channel.instrument] = SignedNibble(command.y);
        }
        PlayModAndXmEffects(song, channel, modScale);
    }
    const bool slides = song.tick > 0 || command.effect == Effect::VolumeSlide;
    ChangeVolume(channel,
                 (slides ? channel.volumeSlide : 0) + (song.tick == 0 ? channel.fineVolume : 0));
}

} // namespace

const FormatRules modRules = {SetUpRow, TriggerNote, PlayEffects, MakeSampleVoice};
