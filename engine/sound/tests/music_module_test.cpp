#include "engine/sound/music_module.h"

#include <gmock/gmock.h>

#include "engine/sound/module_files.h"
#include "engine/sound/periods.h"
#include "engine/sound/tests/test_sounds.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

MusicModule Read(const Bytes& file) {
    std::string reason;
    return ReadMusicModule(file, reason).value();
}

Bytes Patched(Bytes file, size_t position, std::string_view bytes) {
    std::ranges::copy(bytes, &file[position]);
    return file;
}

TEST(Periods, KnownNotesAndTheLimitsOfSlides) {
    EXPECT_EQ(PeriodFromNote(49, 0), 3420);
    EXPECT_EQ(PeriodFromNote(95, 0), xmPeriodLimits.lowest);
    EXPECT_EQ(PeriodFromNote(0, 0), xmPeriodLimits.highest);
    EXPECT_EQ(ModPeriod(95, 7), modPeriodLimits.lowest);
    EXPECT_EQ(ModPeriod(0, -8), modPeriodLimits.highest);
    EXPECT_EQ(S3mPeriod(0, -8), s3mPeriodLimits.highest);
    EXPECT_EQ(NoteFromModPeriod(428), 49);
    EXPECT_EQ(NoteFromModPeriod(0), noNote);
    EXPECT_EQ(NoteFromModPeriod(57), 84); // the note below is near, too
    EXPECT_EQ(TuningFromC2Spd(8363).noteOffset, 13);
    EXPECT_EQ(TuningFromC2Spd(8363).finetune, 0);
}

TEST(MusicModule, ModTags) {
    const Bytes file = MakeMod({});
    for (const auto& [tag, channelCount] :
         {std::pair{"M!K!", 4}, {"6CHN", 6}, {"10CH", 10}, {"8FLT", 8}, {"none", 0}}) {
        EXPECT_EQ(ModChannelsFromData(Patched(file, 1080, tag)), channelCount) << tag;
    }
}

TEST(MusicModule, ModWithoutTagHasFifteenSamples) {
    Bytes file =
        MakeMod({{.row = 2, .note = 428, .instrument = 1, .effect = 13, .parameter = 0x21}});
    file.erase(file.begin() + 1080, file.begin() + 1084);
    file.erase(file.begin() + 470, file.begin() + 950);
    const MusicModule module = Read(file);
    EXPECT_EQ(module.samples.size(), 16u);
    EXPECT_EQ(CellAt(module, 0, 0, 2)->note, 49);
    EXPECT_EQ(CellAt(module, 0, 0, 2)->parameter, 21);
    EXPECT_EQ(module.samples[1].wave.data[0], 64 * 256);
}

TEST(MusicModule, ModSamplesFollowPatternsThatTheSongDoesNotPlay) {
    Bytes file = Patched(MakeMod({}), 953, "\1");
    file.insert(file.end() - 32, 1024, 0);
    EXPECT_EQ(Read(file).samples[1].wave.data[0], 64 * 256);
}

// Channels 1 to 4 lie in the patterns 0 and 2, and 5 to 8 in 1 and 3.
TEST(MusicModule, ModWithPatternsInTwoHalves) {
    constexpr size_t patternSize = 1024;
    Bytes file = Patched(MakeMod({{.row = 2, .note = 428, .instrument = 1}}, 2), 1080, "FLT8");
    const Bytes firstHalf(file.end() - 32 - patternSize, file.end() - 32);
    file.insert(file.end() - 32, patternSize, 0);
    for (int half = 0; half < 2; half++) {
        file.insert(file.end() - 32, firstHalf.begin(), firstHalf.end());
    }
    file[953] = 2;
    const MusicModule module = Read(file);
    for (const auto& [channel, position, note] :
         {std::array{0, 0, 49}, {4, 0, noNote}, {0, 1, 49}, {4, 1, 49}}) {
        EXPECT_EQ(CellAt(module, channel, position, 2)->note, note) << channel << " " << position;
    }
    EXPECT_EQ(module.samples[1].wave.data[0], 64 * 256);
}

TEST(MusicModule, XmVersions) {
    for (const int version : {0x0102, 0x0103, 0x0104}) {
        const MusicModule module =
            Read(MakeXm({{.row = 63, .note = 49, .instrument = 1, .channel = 3}}, 0, version));
        EXPECT_EQ(module.patterns[0].rowCount, 64) << version;
        EXPECT_EQ(CellAt(module, 3, 0, 63)->note, 49) << version;
        EXPECT_EQ(module.instruments[1].samples[0].wave.data[31], 64 * 256) << version;
    }
}

TEST(MusicModule, S3mHasTheChannelsThatItUses) {
    EXPECT_EQ(Read(MakeS3m({{.channel = 5}})).channelCount, 6);
    const Bytes switchedOff = Patched(MakeS3m({{.channel = 5}, {.channel = 2}}), 64 + 5, "\xFF");
    EXPECT_EQ(Read(switchedOff).channelCount, 3);
    const MusicModule full =
        Read(MakeS3m({{.channel = 31}, {.row = 1, .note = 0x40, .instrument = 1}}));
    EXPECT_EQ(CellAt(full, 0, 0, 1)->note, 48 + 13);
}

TEST(MusicModule, LoopsAreLaidOutForMixing) {
    const std::vector<int16_t> values = {0, 1, 2, 3, 4};
    EXPECT_THAT(MakeSampleWave(values, {}).data, ElementsAre(0, 1, 2, 3, 4, 4));
    EXPECT_THAT(MakeSampleWave(values, {1, 2}).data, ElementsAre(0, 1, 2, 1));
    EXPECT_THAT(MakeSampleWave(values, {1, 3, true}).data, ElementsAre(0, 1, 2, 3, 4, 3, 2, 1));
    EXPECT_EQ(MakeSampleWave(values, {3, 99}).loopLength, 2);
    EXPECT_EQ(MakeSampleWave(values, {99, 4}).loopLength, 0);
}

TEST(MusicModule, DamagedFilesAreRefusedWithTheirReason) {
    for (const auto& [file, expected] : std::initializer_list<std::pair<Bytes, const char*>>{
             {Bytes(50000, 'x'), "is no MOD, S3M or XM song"},
             {Bytes(50000, 0), "is no MOD, S3M or XM song"},
             {Patched(MakeMod({}), 1080, "64CH"), "has 64 channels, where 1 to 32"},
             {MakeS3m({}, {254, 255}), "has no pattern to play"},
             {Patched(MakeS3m({}), 35, "\2"), "has 513 instruments"},
             {Patched(MakeXm({}), 68, "\41"), "has 33 channels"},
             {Patched(MakeXm({}), 72, "\201"), "has 129 instruments"},
         }) {
        std::string reason;
        EXPECT_FALSE(ReadMusicModule(file, reason)) << expected;
        EXPECT_THAT(reason, HasSubstr(expected));
    }
}

TEST(MusicModule, OnlyTheEndOfTheLastSampleMayBeMissing) {
    const std::vector<TestCell> cells = {{.note = 49, .instrument = 1}};
    for (Bytes file : {MakeMod(cells), MakeS3m(cells), MakeXm(cells), MakeXm(cells, 0, 0x0102)}) {
        const size_t sampleStart = file.size() - 32;
        for (; !file.empty(); file.pop_back()) {
            std::string reason;
            ASSERT_EQ(ReadMusicModule(file, reason).has_value(), file.size() > sampleStart)
                << file.size() << " of " << sampleStart;
        }
    }
}

} // namespace
