#include "engine/scriptapi/sound/game_sound.h"

#include <utility>

#include "engine/scene/packed_files.h"
#include "engine/scriptapi/arguments/script_paths.h"
#include "engine/session/game_host.h"

GameSound::~GameSound() {
    if (mixer == nullptr) {
        return;
    }
    CloseGameSound(*this);
    if (mixer->userCount == 0) {
        SetMusicMaxVolume(mixer->music, 1);
        SetOggVolume(mixer->stream, 1);
    }
}

GameSound& SoundOf(const ScriptCall& call) {
    GameSound& game = RunShare<GameSound>(call);
    if (game.mixer == nullptr) {
        const std::shared_ptr<Mixer>& own = SessionShare<SessionMixer>(call).mixer;
        std::shared_ptr<Mixer>& usual = HostOf(call).mixer;
        if (own == nullptr && usual == nullptr) {
            usual = std::make_shared<Mixer>(std::make_unique<AudioMemory>());
        }
        game.mixer = own != nullptr ? own : usual;
    }
    return game;
}

bool IsSoundReady(const GameSound& game) {
    return game.usesSound && game.mixer->slots.soundReady;
}

void OpenGameSound(GameSound& game) {
    if (!std::exchange(game.usesSound, true)) {
        game.mixer->userCount++;
    }
    static_cast<void>(InitSound(*game.mixer)); // without a device the game runs in silence
}

void CloseGameSound(GameSound& game) {
    Mixer& mixer = *game.mixer;
    FreeScriptSounds(game);
    StopScriptOgg(game);
    if (mixer.musicOwner == &game) {
        KillScriptMusic(game);
    }
    if (std::exchange(game.usesSound, false)) {
        mixer.userCount--;
    }
    if (mixer.userCount == 0) {
        ShutdownSound(mixer);
    }
}

void ReplaceScriptSound(GameSound& game, int number, SoundSlot* sound) {
    SoundSlot*& place = game.scriptSounds[number];
    if (place != nullptr) {
        FreeSound(game.mixer->slots, *place);
        DropSound3DRequests(game.sound3DList, number);
    }
    place = sound;
}

void FreeScriptSounds(GameSound& game) {
    for (int i = 0; i < maxScriptSounds; i++) {
        ReplaceScriptSound(game, i, nullptr);
    }
}

void StopScriptOgg(GameSound& game) {
    if (std::exchange(game.oggPlaying, false)) {
        StopOgg(game.mixer->stream);
    }
}

void KillScriptMusic(GameSound& game) {
    KillMusicPlayer(game.mixer->music);
    game.mixer->musicOwner = nullptr;
    game.musicPlayerOn = false;
}

std::optional<SharedBytes> FindSoundFile(const ScriptCall& call, int argument) {
    const GameFile file = LoadPath(call, argument);
    std::optional<SharedBytes> data =
        file.packed != nullptr ? file.packed->data : ReadLargeFile(file.path);
    if (!data) {
        call.Fail("Error file " +
                  (file.path.empty() ? std::string(call.Text(argument)) : file.path) +
                  " not found.");
    }
    return data;
}

int32_t RefuseSoundFile(const ScriptCall& call, int argument, const std::string& reason) {
    return call.Fail("Error file " + std::string(call.Text(argument)) + " " + reason + ".");
}
