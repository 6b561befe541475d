#pragma once

// What one game has of the program's mixer. Each tab of the editor has its own sounds; the song
// player and the stream exist once, and belong to the game that started them.

#include <array>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/scriptapi/arguments/handlers.h"
#include "engine/sound/mixer.h"
#include "engine/sound/placed_sounds.h"

constexpr int maxScriptSounds = 256;
constexpr int maxScriptModules = 8;

// A session share. Null: its games play with the host's.
struct SessionMixer {
    std::shared_ptr<Mixer> mixer;
};

// A run share: the end of the game silences and frees all of it.
struct GameSound {
    GameSound() = default;
    GameSound(const GameSound&) = delete;
    GameSound& operator=(const GameSound&) = delete;
    ~GameSound();

    std::shared_ptr<Mixer> mixer; // null until a function of sound is called, then it stays
    bool usesSound = false;       // from initSound to killSound, also without a device
    std::array<SoundSlot*, maxScriptSounds> scriptSounds = {};
    std::vector<Sound3DRequest> sound3DList;

    std::array<int, maxScriptModules> musicModules = {}; // places in the player's list
    bool musicPlayerOn = false;                          // it starts as soon as there is a song
    bool oggPlaying = false;
};

// With its mixer.
GameSound& SoundOf(const ScriptCall& call);

// The game has opened the output, and there is a device.
bool IsSoundReady(const GameSound& game);
void OpenGameSound(GameSound& game);
// Ends the game's sounds, song and stream, and closes the output unless another game uses it.
void CloseGameSound(GameSound& game);

// Frees the sound that had the number.
void ReplaceScriptSound(GameSound& game, int number, SoundSlot* sound);
void FreeScriptSounds(GameSound& game);
void StopScriptOgg(GameSound& game);
void KillScriptMusic(GameSound& game);

// The file that the argument names, from the project's packed ones or from disk. No value: it was
// reported missing.
std::optional<SharedBytes> FindSoundFile(const ScriptCall& call, int argument);
// Reports what a reader has said of that file, and returns -1.
int32_t RefuseSoundFile(const ScriptCall& call, int argument, const std::string& reason);
