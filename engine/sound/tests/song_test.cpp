#include "engine/sound/song.h"

#include <gmock/gmock.h>

#include <random>

#include "engine/sound/module_files.h"
#include "engine/sound/music_player.h"
#include "engine/sound/tests/test_sounds.h"
#include "engine/sound/voice.h"

namespace {

struct Playing {
    explicit Playing(const Bytes& file) {
        std::string reason;
        module = ReadMusicModule(file, reason).value();
        StartSong(song, module);
    }
    MusicModule module;
    Song song;
};

constexpr int Letter(char letter) {
    return letter - 'A' + 1;
}

// These start with a note in row 0, so the effects stand from row 1 on.
Bytes ModWith(std::vector<TestCell> cells) {
    cells.push_back({0, 428, 1});
    return MakeMod(cells);
}
Bytes S3mWith(std::vector<TestCell> cells) {
    cells.push_back({0, 0x40, 1});
    return MakeS3m(cells);
}
Bytes XmWith(std::vector<TestCell> cells) {
    cells.push_back({0, 49, 1});
    return MakeXm(cells);
}

struct TickCase {
    const char* name;
    Bytes file;
    std::vector<int> values; // at each tick from row 1 on
};

void ExpectAtEachTick(const std::vector<TickCase>& cases,
                      int (*measure)(const Song&, std::span<const int16_t>)) {
    for (const TickCase& c : cases) {
        Playing playing(c.file);
        std::vector<int> values;
        for (size_t tick = 0; tick < defaultSpeed + c.values.size(); tick++) {
            values.push_back(measure(playing.song, PlayTick(playing.song)));
        }
        values.erase(values.begin(), values.begin() + defaultSpeed);
        EXPECT_EQ(values, c.values) << c.name;
    }
}

TEST(Song, EffectsOnThePitch) {
    ExpectAtEachTick(
        {
            {"MOD arpeggio", ModWith({{1, 0, 0, 0, 0xC0}}), {855, 427, 855, 855, 427, 855}},
            {"MOD slide up, remembered",
             ModWith({{1, 0, 0, 1, 2}, {2, 0, 0, 1, 0}}),
             {855, 851, 847, 843, 839, 835, 835, 831}},
            {"MOD slide up to the limit", ModWith({{1, 0, 0, 1, 255}}), {855, 345, 58, 58}},
            {"MOD fine slide down", ModWith({{1, 0, 0, 14, 0x23}}), {861, 861}},
            {"MOD tone porta", ModWith({{1, 214, 0, 3, 100}}), {855, 655, 455, 427, 427}},
            {"MOD vibrato", ModWith({{1, 0, 0, 4, 0xF8}}), {855, 869, 857, 841, 849, 869, 855}},
            {"MOD finetune for the next note",
             ModWith({{1, 0, 0, 14, 0x58}, {2, 428, 1}}),
             {855, 855, 855, 855, 855, 855, 880}},
            {"S3M fine slide up", S3mWith({{1, 0, 0, Letter('F'), 0xF3}}), {852, 852}},
            {"S3M extra fine slide down",
             S3mWith({{1, 0, 0, Letter('E'), 0xE2}}),
             {857, 857, 857, 857, 859}},
            {"XM arpeggio leaves the period",
             XmWith({{1, 0, 0, 0, 0x0C}}),
             {3420, 3420, 1710, 3420, 3420, 1710, 3420}},
            {"XM slide down", XmWith({{1, 0, 0, 2, 2}}), {3420, 3436, 3452}},
            {"XM vibrato", XmWith({{1, 0, 0, 4, 0x82}}), {3420, 3436, 3444}},
        },
        [](const Song& song, std::span<const int16_t>) { return song.channels[0].outputPeriod; });
}

TEST(Song, EffectsOnTheVolume) {
    ExpectAtEachTick(
        {
            {"MOD slide, also at the first tick", ModWith({{1, 0, 0, 10, 0x02}}), {30, 28, 26}},
            {"MOD fine slide", ModWith({{1, 0, 0, 14, 0xA5}}), {37, 37}},
            {"MOD loudest", ModWith({{1, 0, 0, 12, 64}}), {63}},
            {"MOD tremolo", ModWith({{1, 0, 0, 7, 0x84}}), {32, 43, 47, 43, 32, 21, 32}},
            {"MOD note cut", ModWith({{1, 0, 0, 14, 0xC2}}), {32, 32, 0, 0}},
            {"MOD note delay", ModWith({{1, 428, 1, 14, 0xD2}}), {0, 0, 32, 32}},
            {"MOD note that sounds on while its row is delayed",
             MakeMod({{1, 428, 1, 10, 0x02}, {1, 0, 0, 14, 0xE1, -1, 1}}),
             {30, 28, 26, 24, 22, 20, 18}},
            {"MOD delayed note in a delayed row",
             MakeMod({{1, 428, 1, 14, 0xD2}, {1, 0, 0, 14, 0xE1, -1, 1}}),
             {0, 0, 32, 32, 32, 32, 32, 32}},
            {"MOD missing instrument", ModWith({{1, 428, 9}}), {0}},
            {"S3M slide, remembered",
             S3mWith({{1, 0, 0, Letter('D'), 4}, {2, 0, 0, Letter('D'), 0}}),
             {28, 24, 20, 16, 12, 8, 4, 0}},
            {"S3M fine slide", S3mWith({{1, 0, 0, Letter('D'), 0x3F}}), {35, 35}},
            {"S3M column", S3mWith({{.row = 1, .volume = 10}}), {10}},
            {"S3M end of note", S3mWith({{1, 254}}), {0}},
            {"S3M global volume", S3mWith({{1, 0, 0, Letter('V'), 16}}), {8}},
            {"XM slide", XmWith({{1, 0, 0, 10, 0x20}}), {32, 34, 36}},
            {"XM column", XmWith({{.row = 1, .volume = 0x18}}), {8}},
            {"XM key off", XmWith({{1, xmKeyOff}}), {0}},
            {"XM global slide from a silent channel",
             XmWith({{.row = 1, .effect = 17, .parameter = 8, .channel = 1}}),
             {32, 32, 28}},
            {"XM fadeout", MakeXm({{0, 49, 1}}, 16384), {24, 24, 24, 24, 24, 24, 16}},
        },
        [](const Song& song, std::span<const int16_t> frames) {
            // What both sides together get for each step of the volume.
            const float unit = song.module->format == ModuleFormat::S3m ? 96 : 128;
            return static_cast<int>(std::lround(static_cast<float>(frames[0] + frames[1]) / unit));
        });
}

TEST(Song, WhichRowsAreHeard) {
    struct Case {
        const char* name;
        Bytes file;
        std::vector<int> rows; // 100 times the position, and the row
    };
    for (const Case& c : {
             Case{"loop",
                  MakeMod({{1, 0, 0, 14, 0x60}, {3, 0, 0, 14, 0x62}}),
                  {0, 1, 2, 3, 1, 2, 3, 1, 2, 3, 4}},
             Case{
                 "loops on two channels, in a delayed row",
                 MakeMod(
                     {{1, 0, 0, 14, 0x61}, {1, 0, 0, 14, 0x61, -1, 1}, {1, 0, 0, 14, 0xE1, -1, 2}}),
                 {0, 1, 1, 0, 1, 1, 2}},
             Case{"delay", MakeMod({{1, 0, 0, 14, 0xE2}}), {0, 1, 1, 1, 2}},
             Case{"break", MakeMod({{1, 0, 0, 13, 0x10}}, 4), {0, 1, 110, 111}},
             Case{"break and jump",
                  MakeMod({{1, 0, 0, 13, 0x10}, {1, 0, 0, 11, 3, -1, 2}}, 4),
                  {0, 1, 310}},
             Case{"jump beyond the song", MakeMod({{1, 0, 0, 11, 99}}, 4), {0, 1, 0}},
             Case{"break between parts",
                  MakeS3m({{1, 0, 0, Letter('C'), 0}}, {0, 254, 0, 255, 0}),
                  {0, 1, 200, 201, 0}},
             Case{"break beyond the pattern", MakeMod({{0, 0, 0, 13, 0x99}}, 4), {0, 200}},
             Case{"markers", MakeS3m({{0, 0, 0, Letter('B'), 2}}, {254, 0, 254, 0}), {100, 300}},
         }) {
        Playing playing(c.file);
        std::vector<int> rows;
        while (rows.size() < c.rows.size()) {
            PlayTick(playing.song);
            if (playing.song.tick == 1) {
                rows.push_back(100 * playing.song.orderPosition + playing.song.row);
            }
        }
        EXPECT_EQ(rows, c.rows) << c.name;
    }
}

TEST(Song, LengthsOfRenderings) {
    struct Case {
        const char* name;
        Bytes file;
        int seconds;
        bool whole;
        size_t frameCount;
    };
    for (const Case& c : {
             Case{"a pattern", MakeMod({}, 2), 10, false, 338688},
             Case{"a loop", MakeMod({{0, 0, 0, 14, 0x60}, {3, 0, 0, 14, 0x62}}), 10, false, 381024},
             Case{"cut by the time", MakeMod({}), 3, false, 132300},
             Case{"whole", MakeMod({}), 10, true, 441000},
             Case{"slowest tempo", MakeMod({{0, 0, 0, 15, 32}}), 99, false, 64 * 6 * 3445},
             Case{"speed from a silent channel", MakeXm({{0, 0, 0, 15, 3}}), 10, false,
                  64 * 3 * 882},
         }) {
        EXPECT_EQ(RenderMusicToSample(Playing(c.file).module, 0, c.seconds, c.whole).size(),
                  2 * c.frameCount)
            << c.name;
    }
}

TEST(Song, AllFormatsPlayTheMiddleCAlike) {
    for (const Bytes& file : {ModWith({}), S3mWith({}), XmWith({})}) {
        Playing playing(file);
        PlayTick(playing.song);
        // 8,373 values a second are 167.46 in a tick: five loops, and these.
        EXPECT_NEAR(std::ldexp(playing.song.channels[0].position, -samplePositionBits), 7.46, 0.01);
    }
}

TEST(Song, Envelopes) {
    struct Case {
        const char* name;
        XmEnvelope envelope;
        int tick;
        float volume;
    };
    const std::array<XmEnvelope::Point, 12> points = {{{0, 0}, {10, 64}, {20, 32}}};
    for (const Case& c : {
             Case{"off", {points, 0}, 5, 1},
             Case{"between points", {points, 1}, 15, 0.75f},
             Case{"past the end", {points, 1}, 20, 0},
             Case{"sustained", {points, 3, 1}, 99, 1},
             Case{"looped", {points, 5, 0, 1, 2}, 35, 0.75f},
             Case{"a loop of one point", {points, 5, 0, 2, 2}, 35, 0.5f},
         }) {
        EXPECT_FLOAT_EQ(XmVolumeEnvelope({.volumeEnvelope = c.envelope}, c.tick), c.volume)
            << c.name;
    }
    EXPECT_EQ(XmPanEnvelope({.panEnvelope = {points, 1}}, 20), 0.5f);
}

TEST(Voice, EndsInTheMiddleOfATickAndSaturates) {
    const SampleWave wave = MakeSampleWave(std::vector<int16_t>(5, INT16_MAX), {});
    std::vector<int16_t> frames(24);
    for (int channel = 0; channel < 4; channel++) {
        uint64_t position = 0;
        EXPECT_FALSE(MixVoice(wave, {.gain = 1, .leftShare = 1}, 0.5f, position, frames));
    }
    EXPECT_EQ(frames[18], INT16_MAX);
    EXPECT_EQ(frames[19], 0);
    EXPECT_EQ(frames[20], 0);
}

TEST(Voice, QuickAndPlainLoopAgree) {
    std::mt19937 random(1);
    const auto noise = [&] { return static_cast<int16_t>(random()); };
    std::vector<int16_t> values(1000);
    std::ranges::generate(values, noise);
    for (size_t count = 0; count < 100; count++) {
        std::vector<int16_t> quick(2 * count);
        std::ranges::generate(quick, noise);
        std::vector<int16_t> plain = quick;
        const VoiceRun run{values.data(), random(), uint64_t{random()} * 5};
        const Voice voice{.gain = 0.98f, .leftShare = static_cast<float>(count) / 99};
        MixVoiceRun(run, voice, quick);
        MixVoiceRunPlain(run, voice, plain);
        ASSERT_EQ(quick, plain) << count;
    }
}

} // namespace
