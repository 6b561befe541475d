#include "engine/sound/song.h"

#include <algorithm>
#include <climits>

#include "engine/sound/song_effects.h"

namespace {

std::span<MusicChannel> UsedChannels(Song& song) {
    return std::span(song.channels).first(static_cast<size_t>(song.module->channelCount));
}

const FormatRules& RulesOf(ModuleFormat format) {
    return format == ModuleFormat::S3m ? s3mRules : format == ModuleFormat::Xm ? xmRules : modRules;
}

// Markers are skipped, and after the last position comes the first.
void GoToPosition(Song& song, int position) {
    while (PatternAt(*song.module, position) == nullptr) {
        if (++position >= std::ssize(song.module->orders)) {
            position = 0;
            song.songEnded = true;
        }
    }
    song.orderPosition = position;
    song.row = 0;
    for (MusicChannel& channel : song.channels) {
        channel.loopRow = 0;
    }
}

// The parameter of the last channel that has the effect in this row.
std::optional<int> FindEffect(Song& song, Effect effect) {
    std::optional<int> parameter;
    for (const MusicChannel& channel : UsedChannels(song)) {
        if (channel.command.effect == effect) {
            parameter = channel.command.parameter;
        }
    }
    return parameter;
}

void EndRow(Song& song) {
    song.tick = 0;
    if (song.patternDelay > 0 && --song.patternDelay > 0) {
        return;
    }
    if (song.loopStart) {
        song.row = *song.loopStart;
        song.loopStart.reset();
        return;
    }
    const std::optional<int> jump = FindEffect(song, Effect::PositionJump);
    const std::optional<int> breakRow = FindEffect(song, Effect::PatternBreak);
    if (jump) {
        GoToPosition(song, *jump);
    } else if (breakRow) {
        // A break that meets the mark of the end ends the song; others only divide it into parts.
        constexpr uint8_t partMarker = 254;
        const int next = song.orderPosition + 1;
        const std::vector<uint8_t>& orders = song.module->orders;
        const bool goesOn = PatternAt(*song.module, next) != nullptr ||
                            (next < std::ssize(orders) && orders[next] == partMarker);
        song.songEnded |= !goesOn;
        GoToPosition(song, goesOn ? next : 0);
    } else {
        song.row++;
    }
    song.row = breakRow.value_or(song.row);
    if (song.row >= PatternAt(*song.module, song.orderPosition)->rowCount) {
        song.patternEnded = true;
        GoToPosition(song, song.orderPosition + 1);
    }
}

// Gives the channels the commands of the current row.
void ReadRow(Song& song) {
    const MusicModule& module = *song.module;
    for (int i = 0; i < module.channelCount; i++) {
        const PatternCell& cell = *CellAt(module, i, song.orderPosition, song.row);
        const Effect effect =
            module.format == ModuleFormat::S3m ? S3mEffectCode(cell.effect) : Effect{cell.effect};
        song.channels[i].command = {cell.note,      cell.instrument,     cell.volume,        effect,
                                    cell.parameter, cell.parameter >> 4, cell.parameter & 15};
    }
}

// When a delayed row is played again, its notes sound on and its loops have been counted.
void LeaveOutWhatStarts(ChannelCommand& command) {
    command.note = noNote;
    command.instrument = 0;
    const ExtendedEffect kind{command.x};
    const bool isLoop = command.effect == Effect::Extended && kind == ExtendedEffect::PatternLoop;
    const bool isNoteDelay =
        (command.effect == Effect::Extended || command.effect == Effect::S3mSpecial) &&
        kind == ExtendedEffect::NoteDelay;
    if (isLoop || isNoteDelay || command.effect == Effect::SampleOffset) {
        command.effect = Effect::None;
    }
}

void StartRow(Song& song, const FormatRules& rules) {
    const bool isRepeated = song.patternDelay > 0;
    ReadRow(song);
    for (MusicChannel& channel : UsedChannels(song)) {
        if (isRepeated) {
            LeaveOutWhatStarts(channel.command);
        }
        channel.noteCutTick = -1;
        channel.noteDelayTick = -1;
        channel.arpeggioStep = 0;
        rules.setUpRow(song, channel);
    }
    for (MusicChannel& channel : UsedChannels(song)) {
        rules.triggerNote(song, channel);
    }
}

void PlayCutAndDelay(const Song& song, MusicChannel& channel) {
    if (song.tick == channel.noteCutTick) {
        channel.volume = 0;
        channel.volumeSlide = 0;
    }
    if (song.tick == 0 && channel.noteDelayTick >= 0) {
        channel.savedVolume = channel.volume;
        channel.volume = 0;
    }
    if (song.tick == channel.noteDelayTick) {
        channel.volume = channel.savedVolume;
    }
}

void MixChannel(const Song& song, const FormatRules& rules, MusicChannel& channel,
                std::span<int16_t> frames) {
    // A deep vibrato on a very high note can swing beyond all pitch.
    channel.outputPeriod = std::max(channel.outputPeriod, 1);
    const Voice voice = rules.makeVoice(song, channel);
    const float step =
        voice.valuesPerSecond / song.ticksPerSecond / static_cast<float>(song.framesPerTick);
    if (!MixVoice(*WaveOf(song, channel), voice, step, channel.position, frames)) {
        channel.position = 0;
        channel.period = 0;
    }
}

} // namespace

void SetTempo(Song& song, int beatsPerMinute) {
    song.ticksPerSecond = 0.4f * static_cast<float>(beatsPerMinute);
    song.framesPerTick = static_cast<int>(SOUND_RATE / song.ticksPerSecond);
}

void StartSong(Song& song, const MusicModule& module, int orderPosition) {
    if (song.module != &module) {
        song.module = &module;
        song.sampleFinetunes = {};
        std::ranges::transform(module.samples, song.sampleFinetunes.begin(),
                               &ModuleSample::finetune);
    }
    // Volumes, and most of what effects remember, last into the next song.
    for (size_t i = 0; i < song.channels.size(); i++) {
        MusicChannel& channel = song.channels[i];
        channel.period = channel.instrument = channel.finetune = 0;
        channel.position = 0;
        channel.loopCounter = 0;
        channel.slideUp = {.speed = channel.slideUp.speed};
        channel.slideDown = {.speed = channel.slideDown.speed};
        channel.pan = module.channelPans[i];
    }
    song.globalVolume = fullMusicVolume;
    song.speed = module.initialSpeed;
    SetTempo(song, module.initialTempo);
    GoToPosition(song, orderPosition);
    song.tick = song.patternDelay = 0;
    song.loopStart.reset();
    song.patternEnded = song.songEnded = false;
}

std::span<const int16_t> PlayTick(Song& song) {
    const FormatRules& rules = RulesOf(song.module->format);
    if (song.tick == 0) {
        StartRow(song, rules);
    }
    const std::span frames =
        std::span(song.tickFrames).first(2 * static_cast<size_t>(song.framesPerTick));
    std::ranges::fill(frames, 0);
    for (MusicChannel& channel : UsedChannels(song)) {
        PlayCutAndDelay(song, channel);
        channel.volumeSwing = 0;
        rules.playEffects(song, channel);
        if (IsSounding(song, channel)) {
            MixChannel(song, rules, channel, frames);
        }
        channel.envelopeTick = std::min(channel.envelopeTick, INT_MAX - 1) + 1;
    }
    if (++song.tick >= song.speed) {
        EndRow(song);
    }
    return frames;
}
