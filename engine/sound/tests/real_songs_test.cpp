// Songs of three games that Debian ships, beside another player.

#include <gtest/gtest.h>

#include <cmath>
#include <libopenmpt/libopenmpt.hpp>
#include <numeric>
#include <set>

#include "engine/sound/music_player.h"
#include "engine/sound/song.h"
#include "platform/files/files.h"

namespace {

// Up to the song's end, or a jump to where it has been.
double SecondsOf(const MusicModule& module) {
    Song song{.musicVolume = 0};
    StartSong(song, module);
    std::set<std::pair<int, int>> entered = {{song.orderPosition, 0}};
    size_t sampleCount = 0;
    while (!song.songEnded) {
        const int before = song.orderPosition;
        sampleCount += PlayTick(song).size();
        if (song.orderPosition != before &&
            !entered.insert({song.orderPosition, song.row}).second) {
            break;
        }
    }
    return static_cast<double>(sampleCount) / (2 * SOUND_RATE);
}

// Of each quarter second, less the mean of all.
std::vector<double> LoudnessChanges(const std::vector<int16_t>& frames) {
    constexpr size_t stretch = SOUND_RATE / 2;
    constexpr size_t spacing = 7;
    std::vector<double> loudness;
    for (size_t start = 0; start + stretch <= frames.size(); start += stretch) {
        double sum = 0;
        for (size_t i = start; i < start + stretch; i += spacing) {
            sum += frames[i] * frames[i];
        }
        loudness.push_back(std::sqrt(sum));
    }
    const double mean = std::reduce(loudness.begin(), loudness.end()) / std::ssize(loudness);
    for (double& value : loudness) {
        value -= mean;
    }
    return loudness;
}

double Correlation(const std::vector<double>& a, const std::vector<double>& b) {
    const auto dot = [](const auto& x, const auto& y) {
        return std::inner_product(x.begin(), x.end(), y.begin(), 0.0);
    };
    return dot(a, b) / std::sqrt(dot(a, a) * dot(b, b));
}

TEST(RealSongs, LengthAndLoudnessFollowLibopenmpt) {
    constexpr int seconds = 20;
    for (const std::string folder :
         {"/usr/share/games/tecnoballz/musics/", "/usr/share/games/gl-117/music/",
          "/usr/share/games/pekka-kana-2/data/music/"}) {
        const auto entries = ListFolder(folder);
        ASSERT_TRUE(entries) << folder << " comes with scripts/test_packages.txt";
        for (const FolderEntry& entry : *entries) {
            SCOPED_TRACE(entry.name);
            const SharedBytes data = ReadLargeFile(folder + entry.name).value();
            std::string reason;
            const std::optional<MusicModule> module = ReadMusicModule(data, reason);
            ASSERT_TRUE(module) << reason;

            openmpt::module peer(data.data(), data.size());
            peer.set_render_param(openmpt::module::RENDER_INTERPOLATIONFILTER_LENGTH, 2);
            EXPECT_NEAR(SecondsOf(*module) / peer.get_duration_seconds(), 1, 0.01);
            std::vector<int16_t> theirs(2 * seconds * SOUND_RATE);
            peer.read_interleaved_stereo(SOUND_RATE, theirs.size() / 2, theirs.data());
            EXPECT_GT(Correlation(LoudnessChanges(RenderMusicToSample(*module, 0, seconds, true)),
                                  LoudnessChanges(theirs)),
                      0.7);
        }
    }
}

} // namespace
