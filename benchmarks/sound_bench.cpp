// Mixing ten seconds of a song, on one thread. Brackfen interpolates linearly; libopenmpt is shown
// doing the same, and with the finer filter that it comes with.

#include <benchmark/benchmark.h>

#include "engine/sound/song.h"

#ifdef HAVE_OPENMPT
#include <libopenmpt/libopenmpt.hpp>
#endif

namespace {

constexpr int seconds = 10;
constexpr int startOrder = 2; // past the first bars, where few channels play

struct SongFile {
    const char* name;
    const char* path;
};
constexpr SongFile songs[] = {{"MOD", "/usr/share/games/tecnoballz/musics/tecnoballz.mod"},
                              {"S3M", "/usr/share/games/gl-117/music/stars.s3m"},
                              {"XM", "/usr/share/games/pekka-kana-2/data/music/bigboss.xm"}};

void Mix_Brackfen(benchmark::State& state, const SharedBytes& data) {
    std::string reason;
    const MusicModule module = ReadMusicModule(data, reason).value();
    std::vector<int16_t> frames;
    Song song;
    for (auto _ : state) {
        frames.clear();
        StartSong(song, module, startOrder);
        while (frames.size() < 2 * seconds * SOUND_RATE) {
            const std::span<const int16_t> tick = PlayTick(song);
            frames.insert(frames.end(), tick.begin(), tick.end());
        }
    }
}

#ifdef HAVE_OPENMPT
template <int filterLength>
void Mix_Openmpt(benchmark::State& state, const SharedBytes& data) {
    openmpt::module module(data.data(), data.size());
    module.set_render_param(openmpt::module::RENDER_INTERPOLATIONFILTER_LENGTH, filterLength);
    std::vector<int16_t> frames(2 * seconds * SOUND_RATE);
    for (auto _ : state) {
        state.PauseTiming();
        module.set_position_order_row(startOrder, 0);
        state.ResumeTiming();
        module.read_interleaved_stereo(SOUND_RATE, frames.size() / 2, frames.data());
    }
}
#endif

void Register(const std::string& who, void (*mix)(benchmark::State&, const SharedBytes&)) {
    for (const SongFile& song : songs) {
        const auto run = [mix, song](benchmark::State& state) {
            if (const std::optional<SharedBytes> data = ReadLargeFile(song.path)) {
                mix(state, *data);
            } else {
                state.SkipWithError("the song's package is missing");
            }
        };
        benchmark::RegisterBenchmark(("MixSong/" + who + "/" + song.name).c_str(), run)
            ->Unit(benchmark::kMillisecond);
    }
}

const bool registered = [] {
    Register("Brackfen", Mix_Brackfen);
#ifdef HAVE_OPENMPT
    Register("libopenmpt linear", Mix_Openmpt<2>);
    Register("libopenmpt default", Mix_Openmpt<0>);
#endif
    return true;
}();

} // namespace
