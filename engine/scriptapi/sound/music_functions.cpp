// Tracker songs and what stands in their patterns, and streamed music.

#include "engine/scriptapi/sound/game_sound.h"
#include "engine/session/game_host.h"
#include "engine/sound/music_module.h"

namespace {

constexpr int modSampleCount = 31;
constexpr size_t sampleNameLength = 22;

// ---- The player

int32_t InitMusicPlayer(ScriptCall& call) {
    GameSound& game = SoundOf(call);
    MusicPlayer& player = game.mixer->music;
    game.musicPlayerOn = true;
    if (!player.running) {
        game.mixer->musicOwner = nullptr;
        SetMusicSwitchMode(player, MusicSwitch::SameModule);
        SetMusicFadeMode(player, MusicFade::Full);
        StartMusicPlayer(player);
    }
    return 0;
}

int32_t KillScriptMusicPlayer(ScriptCall& call) {
    GameSound& game = SoundOf(call);
    if (game.mixer->musicOwner == &game || HostOf(call).isPlayer) {
        KillScriptMusic(game);
    }
    return 0;
}

int32_t LoadMusic(ScriptCall& call) {
    GameSound& game = SoundOf(call);
    int* place = FindElement(call, 0, game.musicModules);
    const std::optional<SharedBytes> data =
        place != nullptr ? FindSoundFile(call, 1) : std::nullopt;
    if (!data) {
        return -1;
    }
    std::string reason;
    const std::optional<int> index = LoadMusicData(game.mixer->music, *data, reason);
    if (!index) {
        return RefuseSoundFile(call, 1, reason);
    }
    *place = *index;
    return 0;
}

int32_t PlayMusic(ScriptCall& call) {
    GameSound& game = SoundOf(call);
    Mixer& mixer = *game.mixer;
    const int* index = ElementAt(call, 0, game.musicModules);
    if (index == nullptr || (mixer.musicOwner != nullptr && mixer.musicOwner != &game)) {
        return 0;
    }
    mixer.musicOwner = &game;
    if (game.musicPlayerOn) {
        StartMusicPlayer(mixer.music);
    }
    SelectMusicModule(mixer.music, *index);
    return 0;
}

int32_t SetMusicVolume(ScriptCall& call) {
    MusicPlayer& player = SoundOf(call).mixer->music;
    SetMusicMaxVolume(player, call.Float(0));
    SetMusicFadeMode(player, MusicFade::Full);
    return 0;
}

// ---- The song that plays

const MusicModule* PlayingModule(const ScriptCall& call) {
    return CurrentMusicModule(SoundOf(call).mixer->music);
}

int32_t GetMusicPattern(ScriptCall& call) {
    return CurrentMusicPosition(SoundOf(call).mixer->music).orderPosition;
}

int32_t GetMusicRow(ScriptCall& call) {
    return CurrentMusicPosition(SoundOf(call).mixer->music).row;
}

int32_t GetMusicVoices(ScriptCall& call) {
    const MusicModule* module = PlayingModule(call);
    return module != nullptr ? module->channelCount : 0;
}

int32_t GetMusicNumberSamples(ScriptCall& call) {
    const MusicModule* module = PlayingModule(call);
    if (module == nullptr) {
        return 0;
    }
    return module->instrumentCount != 0 ? module->instrumentCount : modSampleCount;
}

int32_t GetMusicSampleString(ScriptCall& call) {
    if (const MusicModule* module = PlayingModule(call)) {
        const ModuleSample* sample = ElementAt(call, 0, module->samples);
        const XmInstrument* instrument = ElementAt(call, 0, module->instruments);
        const std::string name = sample ? sample->name : instrument ? instrument->name : "";
        call.SetText(1, name.substr(0, sampleNameLength));
    }
    return 0;
}

template <auto field>
int32_t GetCellField(ScriptCall& call) {
    const MusicModule* module = PlayingModule(call);
    const PatternCell* cell =
        module != nullptr ? CellAt(*module, call.Int(0), call.Int(1), call.Int(2)) : nullptr;
    return cell != nullptr ? cell->*field : 0;
}

// ---- The stream

// While a stream is open, no other one starts.
int32_t LoadOgg(ScriptCall& call) {
    GameSound& game = SoundOf(call);
    if (!IsSoundReady(game)) {
        return 0;
    }
    const std::optional<SharedBytes> data = FindSoundFile(call, 0);
    if (!data || game.mixer->stream.open) {
        return data ? 0 : -1;
    }
    game.oggPlaying = OpenOggMemory(game.mixer->stream, *data, call.Int(1) == 1) == nullptr;
    return game.oggPlaying ? 0 : RefuseSoundFile(call, 0, "holds no Ogg Vorbis music");
}

int32_t StopOggStream(ScriptCall& call) {
    StopScriptOgg(SoundOf(call));
    return 0;
}

int32_t VolumeOgg(ScriptCall& call) {
    if (GameSound& game = SoundOf(call); game.oggPlaying) {
        SetOggVolume(game.mixer->stream, call.Float(0));
    }
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"initMusicPlayer", InitMusicPlayer},
    {"killMusicPlayer", KillScriptMusicPlayer},
    {"loadMusic", LoadMusic},
    {"playMusic", PlayMusic},
    {"setMusicVolume", SetMusicVolume},
    {"getMusicPattern", GetMusicPattern},
    {"getMusicRow", GetMusicRow},
    {"getMusicVoices", GetMusicVoices},
    {"getMusicNumberSamples", GetMusicNumberSamples},
    {"getMusicSampleString", GetMusicSampleString},
    {"getMusicNoteAt", GetCellField<&PatternCell::note>},
    {"getMusicNotePeriodAt", GetCellField<&PatternCell::period>},
    {"getMusicSampleAt", GetCellField<&PatternCell::instrument>},
    {"getMusicVolumAt", GetCellField<&PatternCell::volume>},
    {"getMusicEffectAt", GetCellField<&PatternCell::effect>},
    {"getMusicEffectParamAt", GetCellField<&PatternCell::parameter>},
    {"loadOGG", LoadOgg},
    {"stopOGG", StopOggStream},
    {"volumeOGG", VolumeOgg},
};

} // namespace

void BindSoundMusicFunctions(Session& session) {
    BindHandlers(session, handlers);
}
