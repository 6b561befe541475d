#pragma once

// Plays tracker songs from a list in the background.

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/io/shared_bytes.h"
#include "engine/sound/mixing_pass.h"

struct MusicModule;
struct Song;

constexpr int maxMusicModules = 32;
constexpr int musicBlockFrames = 3528; // 80 ms: one step of a fade, one reading of the levels

enum class MusicFade { None, Out, In, Silent, Full };
enum class MusicSwitch { NextModule, SameModule }; // what follows the end of a song

struct alignas(8) MusicPosition {
    int32_t module = 0; // its place in the list
    int16_t orderPosition = 0;
    int16_t row = 0;
};

struct MusicPlayer {
    MusicPlayer();
    ~MusicPlayer();

    // Entries below the count don't change while the player runs.
    std::array<std::unique_ptr<const MusicModule>, maxMusicModules> musicModules;
    std::atomic<int> moduleCount = 0;

    // What the player is told.
    std::atomic<bool> running = false;
    std::atomic<int> nextModule = -1; // -1: none is asked for
    std::atomic<MusicSwitch> switchMode = MusicSwitch::NextModule;
    std::atomic<MusicFade> fadeMode = MusicFade::None;
    std::atomic<float> musicMaxVolume = 1;

    // What it tells.
    std::atomic<MusicPosition> position;

    // The output's own while the player runs.
    std::unique_ptr<Song> song;
    std::span<const int16_t> pending; // what is left of the last tick
    int framesUntilFade = 0;
    MixingPassCounter passes = 0;
};

// They add a song to the list and return its place. No value: the list is full or the file refused,
// for a reason that goes on from its name. What plays goes on.
std::optional<int> LoadMusicData(MusicPlayer& player, const SharedBytes& data, std::string& reason);
// Stops the player and empties the list.
void ResetMusicList(MusicPlayer& player);

// Starts the first song, unless the player runs. False: the list is empty.
bool StartMusicPlayer(MusicPlayer& player);
// If the player runs: stops it and empties the list.
void KillMusicPlayer(MusicPlayer& player);

// That song starts at once. False: the player doesn't run, or there is no such song.
bool SelectMusicModule(MusicPlayer& player, int index);
void SetMusicSwitchMode(MusicPlayer& player, MusicSwitch mode);
// A fade takes ten steps of 80 ms.
void SetMusicFadeMode(MusicPlayer& player, MusicFade mode);
// Lowers the volume to that, and ends a fade. Only a fade mode raises it again.
void SetMusicMaxVolume(MusicPlayer& player, float volume);

// Where the player is, or is about to start.
MusicPosition CurrentMusicPosition(const MusicPlayer& player);
// Null: the list is empty.
const MusicModule* CurrentMusicModule(const MusicPlayer& player);

// For the output's thread: writes the next frames, silent ones unless the player runs.
void MixMusic(MusicPlayer& player, std::span<int16_t> frames);

// The frames of a song from a position on, apart from any player: so many seconds, or unless
// `whole`, up to where a pattern first runs past its last row. None: there is no such position.
std::vector<int16_t> RenderMusicToSample(const MusicModule& module, int startOrder, int seconds,
                                         bool whole);
