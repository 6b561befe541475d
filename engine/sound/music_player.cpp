#include "engine/sound/music_player.h"

#include <algorithm>

#include "engine/sound/file_fields.h"
#include "engine/sound/song.h"

namespace {

static_assert(std::atomic<MusicPosition>::is_always_lock_free);

constexpr float fadeStep = 0.1f;

void StepFade(MusicPlayer& player) {
    float& volume = player.song->musicVolume;
    MusicFade mode = player.fadeMode;
    volume = mode == MusicFade::Out      ? volume - fadeStep
             : mode == MusicFade::In     ? volume + fadeStep
             : mode == MusicFade::Silent ? 0
             : mode == MusicFade::Full   ? 1
                                         : volume;
    if (volume <= 0 || volume >= 1) {
        // Unless another mode was asked for meanwhile.
        player.fadeMode.compare_exchange_strong(mode, MusicFade::None);
    }
    volume = std::clamp(volume, 0.0f, player.musicMaxVolume.load());
}

void StartModule(MusicPlayer& player, int index) {
    StartSong(*player.song, *player.musicModules[index]);
    player.position = {index, static_cast<int16_t>(player.song->orderPosition), 0};
}

void PlayNextTick(MusicPlayer& player) {
    Song& song = *player.song;
    player.pending = PlayTick(song);
    const int index = player.position.load().module;
    if (song.songEnded) {
        const bool repeats = player.switchMode == MusicSwitch::SameModule;
        StartModule(player, repeats ? index : (index + 1) % player.moduleCount);
    } else {
        player.position = {index, static_cast<int16_t>(song.orderPosition),
                           static_cast<int16_t>(song.row)};
    }
}

} // namespace

MusicPlayer::MusicPlayer() = default;
MusicPlayer::~MusicPlayer() = default;

std::optional<int> LoadMusicData(MusicPlayer& player, const SharedBytes& data,
                                 std::string& reason) {
    const int index = player.moduleCount;
    if (index == maxMusicModules) {
        return Refuse(reason,
                      "finds no room among the " + std::to_string(maxMusicModules) + " songs");
    }
    std::optional<MusicModule> module = ReadMusicModule(data, reason);
    if (!module) {
        return std::nullopt;
    }
    player.musicModules[index] = std::make_unique<MusicModule>(std::move(*module));
    player.moduleCount = index + 1;
    return index;
}

void ResetMusicList(MusicPlayer& player) {
    player.running = false;
    WaitForMixingPass(player.passes);
    player.song.reset();
    player.moduleCount = 0;
    player.musicModules = {};
    player.nextModule = -1;
    player.position = MusicPosition();
}

bool StartMusicPlayer(MusicPlayer& player) {
    if (!player.running && player.moduleCount > 0) {
        player.song = std::make_unique<Song>();
        StartModule(player, 0);
        player.pending = {};
        player.framesUntilFade = 0;
        player.running = true;
    }
    return player.running;
}

void KillMusicPlayer(MusicPlayer& player) {
    if (player.running) {
        ResetMusicList(player);
    }
}

bool SelectMusicModule(MusicPlayer& player, int index) {
    if (!player.running || index < 0 || index >= player.moduleCount) {
        return false;
    }
    player.nextModule = index;
    return true;
}

void SetMusicSwitchMode(MusicPlayer& player, MusicSwitch mode) {
    player.switchMode = mode;
}

void SetMusicFadeMode(MusicPlayer& player, MusicFade mode) {
    player.fadeMode = mode;
}

void SetMusicMaxVolume(MusicPlayer& player, float volume) {
    player.musicMaxVolume = volume > 0 ? std::min(volume, 1.0f) : 0;
    player.fadeMode = MusicFade::None;
}

MusicPosition CurrentMusicPosition(const MusicPlayer& player) {
    const int next = player.nextModule;
    return next >= 0 ? MusicPosition{.module = next} : player.position.load();
}

const MusicModule* CurrentMusicModule(const MusicPlayer& player) {
    return player.musicModules[CurrentMusicPosition(player).module].get();
}

void MixMusic(MusicPlayer& player, std::span<int16_t> frames) {
    const MixingPass pass(player.passes);
    if (!player.running) {
        std::ranges::fill(frames, 0);
        return;
    }
    if (int next = player.nextModule; next >= 0) {
        StartModule(player, next);
        player.pending = {};
        player.nextModule.compare_exchange_strong(next, -1);
    }
    while (!frames.empty()) {
        if (player.pending.empty()) {
            for (; player.framesUntilFade <= 0; player.framesUntilFade += musicBlockFrames) {
                StepFade(player);
            }
            PlayNextTick(player);
            player.framesUntilFade -= static_cast<int>(player.pending.size() / 2);
        }
        const size_t count = std::min(frames.size(), player.pending.size());
        std::copy_n(player.pending.begin(), count, frames.begin());
        player.pending = player.pending.subspan(count);
        frames = frames.subspan(count);
    }
}

std::vector<int16_t> RenderMusicToSample(const MusicModule& module, int startOrder, int seconds,
                                         bool whole) {
    std::vector<int16_t> frames;
    if (startOrder < 0 || startOrder >= std::ssize(module.orders)) {
        return frames;
    }
    const auto sampleCount =
        2 * static_cast<size_t>(std::clamp(seconds, 0, maxSoundSamples / SOUND_RATE)) * SOUND_RATE;
    const auto song = std::make_unique<Song>();
    StartSong(*song, module, startOrder);
    frames.reserve(whole ? sampleCount + song->tickFrames.size() : 0);
    while (frames.size() < sampleCount && (whole || !song->patternEnded)) {
        const std::span<const int16_t> tick = PlayTick(*song);
        frames.insert(frames.end(), tick.begin(), tick.end());
    }
    frames.resize(std::min(frames.size(), sampleCount));
    return frames;
}
