#include "engine/sound/sound_files.h"

#include <gmock/gmock.h>

#include <cmath>
#include <numbers>

#include "engine/sound/tests/test_sounds.h"

namespace {

using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::HasSubstr;

TEST(SoundFiles, WavIsBroughtToTheMixersRate) {
    std::vector<int16_t> ramp;
    for (int i = 0; i < 1000; i++) {
        ramp.push_back(static_cast<int16_t>(10 * i));
    }
    SoundSlots slots{.soundReady = true};
    std::string reason;
    const SoundSlot* slot = LoadSoundFromMemory(slots, MakeWav(ramp, 22050), reason);
    ASSERT_NE(slot, nullptr) << reason;
    ASSERT_EQ(slot->samples.size(), 2000u);
    EXPECT_EQ(slot->samples[1000], 5000);
    EXPECT_EQ(slot->samples.back(), 4995); // half-way back to the start
    EXPECT_EQ(ResampleTo44100(ramp, 44100), ramp);
}

// Whole swings of a tone, whose length is no whole number of the mixer's samples.
TEST(SoundFiles, LoopsOfOtherRatesDontTick) {
    for (const int rate : {8000, 32000, 48000, 96000}) {
        std::vector<int16_t> loop(static_cast<size_t>(rate) / 50 + 1);
        const double turn = 4 * 2 * std::numbers::pi / static_cast<double>(loop.size());
        for (size_t i = 0; i < loop.size(); i++) {
            loop[i] = static_cast<int16_t>(20000 * std::sin(turn * static_cast<double>(i)));
        }
        const std::vector<int16_t> result = ResampleTo44100(loop, rate);
        const int lastStep = result[0] - result.back();
        EXPECT_NEAR(lastStep, result[1] - result[0], 50) << rate;
    }
}

// A sound that begins loudly and ends softly would tick at its end.
TEST(SoundFiles, OnlyLoopsLeadBackToTheStart) {
    Mixer mixer(std::make_unique<AudioMemory>());
    ASSERT_TRUE(InitSound(mixer));
    std::string reason;
    SoundSlot* slot = LoadSoundFromMemory(mixer.slots, MakeWav({16384, 0}, 22050), reason);
    ASSERT_NE(slot, nullptr) << reason;
    PlaySoundSlot(*slot, false);
    EXPECT_THAT(PlayFrames(mixer, 4), ElementsAre(0.5, 0.5, 0.25, 0.25, 0, 0, 0, 0));
    EXPECT_FALSE(IsSoundPlaying(*slot));
    PlaySoundSlot(*slot, true);
    EXPECT_THAT(PlayFrames(mixer, 4), ElementsAre(0.5, 0.5, 0.25, 0.25, 0, 0, 0.25, 0.25));
}

TEST(SoundFiles, KindsOfWavSamples) {
    struct Case {
        const char* name;
        WavContent content;
        std::vector<int16_t> samples;
    };
    for (const Case& c : {
             Case{"bytes", {.bits = 8, .samples = {128, 255, 0}}, {0, 32512, -32768}},
             Case{"stereo", {.channelCount = 2, .samples = {100, 0, 200, 0}}, {150}},
             Case{
                 "24 bits", {.bits = 24, .samples = {9, 0x34, 0x12, 9, 0, 0x80}}, {0x1234, -32768}},
             Case{"floats",
                  {.bits = 32, .encoding = 3, .samples = {0, 0, 0, 0x3F, 0, 0, 0, 0x40}},
                  {16384, 32767}},
             Case{"long floats",
                  {.bits = 64, .encoding = 3, .samples = {0, 0, 0, 0, 0, 0, 0xE0, 0x3F}},
                  {16384}},
         }) {
        SCOPED_TRACE(c.name);
        std::string reason;
        const auto sound = DecodeWavSound(MakeWav(c.content), reason);
        ASSERT_TRUE(sound) << reason;
        EXPECT_THAT(sound->samples, ElementsAreArray(c.samples));
    }
}

TEST(SoundFiles, DamagedFilesTakeNoSlot) {
    Bytes cut = MakeWav(std::vector<int16_t>(500));
    cut.resize(500);
    Bytes holed = MakeOgg(44100, 1, 200000);
    holed[holed.size() / 2] ^= 1;
    struct Case {
        Bytes file;
        const char* reason;
    };
    for (const Case& c : {
             Case{Bytes(100, 'x'), "is no WAV file"},
             Case{cut, "is cut short"},
             Case{holed, "is damaged"},
             Case{MakeWav({.rate = 0, .samples = {1, 2}}), "has 0 samples a second"},
             Case{MakeWav({.channelCount = 0, .samples = {1, 2}}), "has 0 channels"},
             Case{MakeWav({.encoding = 2, .samples = {1, 2}}), "no plain PCM"},
             Case{MakeWav(WavContent()), "has 0 samples"},
         }) {
        SoundSlots slots{.soundReady = true};
        std::string reason;
        EXPECT_EQ(LoadSoundFromMemory(slots, c.file, reason), nullptr) << c.reason;
        EXPECT_THAT(reason, HasSubstr(c.reason));
        EXPECT_EQ(slots.soundSlots[0].index, -1);
    }
}

TEST(SoundFiles, ShortOggFilesCanBeChained) {
    constexpr int length = 1000;
    Bytes file = MakeOgg(44100, 1, length, 1);
    const Bytes second = MakeOgg(44100, 1, length, 2);
    file.insert(file.end(), second.begin(), second.end());
    std::string reason;
    const auto sound = DecodeOggSound(file, reason);
    ASSERT_TRUE(sound) << reason;
    EXPECT_EQ(std::ssize(sound->samples), 2 * length);
}

TEST(SoundFiles, OggKeepsPitchAndLengthAtAnyRateAndChannelCount) {
    struct Case {
        int rate;
        int channelCount;
        int peak;
    };
    for (const Case& c : {Case{44100, 1, 16384}, Case{22050, 2, 8192}, Case{48000, 6, 2048}}) {
        SCOPED_TRACE(c.rate);
        std::string reason;
        SoundSlots slots{.soundReady = true};
        const SoundSlot* slot =
            LoadSoundFromMemory(slots, MakeOgg(c.rate, c.channelCount, c.rate / 2), reason);
        ASSERT_NE(slot, nullptr) << reason;
        ASSERT_EQ(slot->samples.size(), 22050u);
        // A swing of the tone is 100 samples.
        EXPECT_NEAR(slot->samples[10025], c.peak, c.peak / 10);
        EXPECT_NEAR(slot->samples[10075], -c.peak, c.peak / 10);
    }
}

TEST(SoundFiles, EveryShortenedFileIsRefusedOrShorter) {
    for (Bytes file : {MakeWav(std::vector<int16_t>(100)), MakeOgg(8000, 1, 500)}) {
        SoundSlots slots{.soundReady = true};
        std::string reason;
        const size_t wholeLength = LoadSoundFromMemory(slots, file, reason)->samples.size();
        while (!file.empty()) {
            file.pop_back();
            reason.clear();
            if (SoundSlot* slot = LoadSoundFromMemory(slots, file, reason)) {
                EXPECT_LT(slot->samples.size(), wholeLength) << file.size();
                FreeSound(slots, *slot);
            } else {
                EXPECT_NE(reason, "") << file.size();
            }
        }
    }
}

} // namespace
