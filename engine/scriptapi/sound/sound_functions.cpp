// Sounds that lie in memory whole: making them, playing them, and placing them in the scene.

#include "engine/scene/secondary_scene.h"
#include "engine/scriptapi/arguments/variable_arguments.h"
#include "engine/scriptapi/sound/game_sound.h"
#include "engine/session/game_run.h"
#include "engine/sound/music_module.h"
#include "engine/sound/sound_files.h"
#include "engine/sound/wave_parts.h"

namespace {

// They outlast a game, until a script frees them.
struct WaveMemories {
    std::array<WaveMemory, 128> waves;
};

// ---- The output

int32_t InitScriptSound(ScriptCall& call) {
    GameSound& game = SoundOf(call);
    OpenGameSound(game);
    return IsSoundReady(game) ? 1 : 0;
}

int32_t KillSound(ScriptCall& call) {
    CloseGameSound(SoundOf(call));
    return 0;
}

// ---- Making sounds

// Puts the new sound under the number that is the first argument.
int32_t KeepSound(ScriptCall& call, GameSound& game, SoundSlot* sound) {
    if (sound == nullptr) {
        return -1;
    }
    if (ElementAt(call, 0, game.scriptSounds) == nullptr) {
        FreeSound(game.mixer->slots, *sound);
        return call.Fail(notInitialized);
    }
    ReplaceScriptSound(game, call.Int(0), sound);
    return 0;
}

int32_t LoadSound(ScriptCall& call) {
    GameSound& game = SoundOf(call);
    const std::optional<SharedBytes> data = FindSoundFile(call, 1);
    if (!data || !IsSoundReady(game)) {
        return data ? 0 : -1;
    }
    std::string reason;
    SoundSlot* sound = LoadSoundFromMemory(game.mixer->slots, *data, reason);
    return sound != nullptr ? KeepSound(call, game, sound) : RefuseSoundFile(call, 1, reason);
}

// What the string lacks of the length is silence.
int32_t CreateSound(ScriptCall& call) {
    GameSound& game = SoundOf(call);
    if (!IsSoundReady(game)) {
        return 0;
    }
    const std::span<char> text = NamedText(call, 1);
    SoundSlot* sound = text.empty() ? nullptr : CreateSoundBuffer(game.mixer->slots, call.Int(2));
    if (sound != nullptr) {
        CopyAtMost(std::as_writable_bytes(std::span(sound->samples)), text);
    }
    return KeepSound(call, game, sound);
}

template <bool whole>
int32_t CreateSampleMusic(ScriptCall& call) {
    GameSound& game = SoundOf(call);
    const std::optional<SharedBytes> data =
        IsSoundReady(game) ? FindSoundFile(call, 1) : std::nullopt;
    if (!data) {
        return -1;
    }
    std::string reason;
    const std::optional<MusicModule> module = ReadMusicModule(*data, reason);
    if (!module) {
        return RefuseSoundFile(call, 1, reason);
    }
    std::vector<int16_t> samples = RenderMusicToSample(*module, call.Int(2), call.Int(3), whole);
    const size_t count = samples.size() / 2;
    for (size_t i = 0; i < count; i++) {
        samples[i] = static_cast<int16_t>((samples[2 * i] + samples[2 * i + 1]) / 2);
    }
    samples.resize(count);
    return KeepSound(call, game, CreateSoundFromSamples(game.mixer->slots, samples));
}

// ---- Recordings and their parts

WaveMemory* FindWave(const ScriptCall& call, int argument) {
    WaveMemory* wave = ElementAt(call, argument, SessionShare<WaveMemories>(call).waves);
    if (wave == nullptr) {
        call.Fail("There is 0..128 possible sound decomposition.");
    }
    return wave;
}

int32_t LoadWavMemory(ScriptCall& call) {
    WaveMemory* wave = FindWave(call, 0);
    const std::optional<SharedBytes> data = wave != nullptr ? FindSoundFile(call, 1) : std::nullopt;
    if (!data) {
        return -1;
    }
    std::string reason;
    const std::optional<DecodedSound> sound = DecodeWavSound(*data, reason);
    if (!sound) {
        return RefuseSoundFile(call, 1, reason);
    }
    wave->samples = ResampleTo44100(sound->samples, sound->rate);
    if (call.Int(2) != 0) {
        BuildPartTable(*wave, ThreadShare<SilenceSettings>(call));
    }
    return static_cast<int32_t>(sound->samples.size());
}

int32_t FreeWavMemory(ScriptCall& call) {
    WaveMemory* wave = FindWave(call, 0);
    if (wave == nullptr) {
        return -1;
    }
    *wave = {.partCount = -1};
    return 0;
}

int32_t GetNumPlages(ScriptCall& call) {
    const WaveMemory* wave = FindWave(call, 0);
    return wave != nullptr ? wave->partCount : -1;
}

int32_t SetSilencePlages(ScriptCall& call) {
    ThreadShare<SilenceSettings>(call) = {call.Float(0), call.Float(1)};
    return 0;
}

int32_t SetSilencePlagesInterval(ScriptCall& call) {
    WaveMemory* wave = FindWave(call, 0);
    WavePart* part = wave != nullptr ? FindElement(call, 1, wave->parts) : nullptr;
    if (part == nullptr) {
        return -1;
    }
    *part = {call.Int(2), call.Int(3)};
    wave->partCount = call.Int(1);
    return 0;
}

template <bool hasFactor>
int32_t ComposeSound(ScriptCall& call) {
    GameSound& game = SoundOf(call);
    if (!IsSoundReady(game)) {
        return 0;
    }
    const WaveMemory* wave = FindWave(call, 1);
    if (wave == nullptr || NamedVariable(call, 3).kind != ScriptKind::IntArray) {
        return -1;
    }
    const auto samples =
        ComposeWave(*wave, NamedInts(call, 3), call.Int(2), hasFactor ? call.Float(4) : 1);
    return samples ? KeepSound(call, game, CreateSoundFromSamples(game.mixer->slots, *samples))
                   : call.Fail(parametersInvalid);
}

// ---- Playing

// For the functions on the sound whose number is their first argument.
template <int32_t (*handler)(ScriptCall&, SoundSlot&)>
int32_t WithSound(ScriptCall& call) {
    GameSound& game = SoundOf(call);
    if (!IsSoundReady(game)) {
        return 0;
    }
    SoundSlot** place = ElementAt(call, 0, game.scriptSounds);
    return place != nullptr && *place != nullptr ? handler(call, **place)
                                                 : call.Fail(notInitialized);
}

int32_t Play(ScriptCall& call, SoundSlot& sound) {
    if (call.Int(1) == 0) {
        DropEarlierSound3DRequests(SoundOf(call).sound3DList, call.Int(0));
    }
    RewindSound(sound); // each shot of a gun is heard
    PlaySoundSlot(sound, call.Int(1) != 0);
    return 0;
}

int32_t Stop(ScriptCall& call, SoundSlot& sound) {
    StopSound(sound);
    // Places of this frame are for its next start.
    DropEarlierSound3DRequests(SoundOf(call).sound3DList, call.Int(0));
    return 0;
}

int32_t IsPlaying(ScriptCall&, SoundSlot& sound) {
    return IsSoundPlaying(sound) ? 1 : 0;
}

int32_t SetVolume(ScriptCall& call, SoundSlot& sound) {
    SetSoundVolume(sound, call.Float(1));
    return 0;
}

int32_t SetPan(ScriptCall& call, SoundSlot& sound) {
    SetSoundPan(sound, call.Float(1));
    return 0;
}

int32_t Set3D(ScriptCall& call, SoundSlot&) {
    AddSound3DRequest(SoundOf(call).sound3DList, {call.Int(0), call.Float(2), call.Vector(1)});
    return 0;
}

int32_t Free(ScriptCall& call, SoundSlot&) {
    ReplaceScriptSound(SoundOf(call), call.Int(0), nullptr);
    return 0;
}

int32_t FreeAllSounds(ScriptCall& call) {
    FreeScriptSounds(SoundOf(call));
    return 0;
}

void AgePlaces(Session& session) {
    AgeSound3DRequests(RunShare<GameSound>(session).sound3DList, session.game->frameStepFactor);
}

void PlaceSounds(Session& session) {
    GameSound& game = RunShare<GameSound>(session);
    if (!game.sound3DList.empty()) {
        const SceneRecord& scene = *session.scenes->mainScene;
        UpdatePositionalSounds(game.sound3DList, game.scriptSounds, scene.camera, scene.viewMatrix);
    }
}

constexpr ScriptHandler handlers[] = {
    {"initSound", InitScriptSound},
    {"killSound", KillSound},
    {"loadSound", LoadSound},
    {"createSound", CreateSound},
    {"createSampleMusic", CreateSampleMusic<false>},
    {"createSampleMusicInterval", CreateSampleMusic<true>},
    {"loadWavMemory", LoadWavMemory},
    {"freeWavMemory", FreeWavMemory},
    {"getNumPlages", GetNumPlages},
    {"setSilencePlages", SetSilencePlages},
    {"setSilencePlagesInterval", SetSilencePlagesInterval},
    {"composeSound", ComposeSound<false>},
    {"composeSoundFactor", ComposeSound<true>},
    {"playSound", WithSound<Play>},
    {"stopSound", WithSound<Stop>},
    {"isPlayingSound", WithSound<IsPlaying>},
    {"setVolumeSound", WithSound<SetVolume>},
    {"setPanSound", WithSound<SetPan>},
    {"set3DSound", WithSound<Set3D>},
    {"freeSound", WithSound<Free>},
    {"freeAllSounds", FreeAllSounds},
};

} // namespace

void BindSoundSoundFunctions(Session& session) {
    BindHandlers(session, handlers);
    AddGameHook(session, GameMoment::BeforeLoop, AgePlaces);
    AddGameHook(session, GameMoment::AfterLoop, PlaceSounds);
}
