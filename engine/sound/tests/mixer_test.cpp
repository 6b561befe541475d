#include "engine/sound/mixer.h"

#include <gmock/gmock.h>

#include <array>
#include <thread>

#include "engine/sound/music_module.h"
#include "engine/sound/samples.h"
#include "engine/sound/tests/test_sounds.h"

namespace {

using testing::Each;
using testing::ElementsAre;

constexpr int patternFrames = 64 * 6 * 882;

class MixerTest : public testing::Test {
protected:
    void SetUp() override { ASSERT_TRUE(InitSound(mixer)); }

    SoundSlot& AddSound(const std::vector<int16_t>& samples) {
        return *CreateSoundFromSamples(mixer.slots, samples);
    }
    int AddSong(const Bytes& file) { return LoadMusicData(mixer.music, file, reason).value(); }

    Mixer mixer{std::make_unique<AudioMemory>()};
    std::string reason;
};

// Asks for samples as fast as it can, on a thread of its own.
class HastyOutput final : public AudioOutput {
public:
    bool Start(AudioSource source) override {
        thread = std::jthread([source](const std::stop_token& stop) {
            std::array<float, 256> samples;
            while (!stop.stop_requested()) {
                source(samples);
                std::this_thread::yield();
            }
        });
        return true;
    }
    void Stop() override { thread = {}; }
    bool FollowsClock() const override { return true; }

private:
    std::jthread thread;
};

TEST_F(MixerTest, SoundsEndOrLoop) {
    SoundSlot& sound = AddSound({8192, 16384});
    PlaySoundSlot(sound, false);
    EXPECT_THAT(PlayFrames(mixer, 3), ElementsAre(0.25, 0.25, 0.5, 0.5, 0, 0));
    EXPECT_FALSE(IsSoundPlaying(sound));
    PlaySoundSlot(sound, true);
    EXPECT_THAT(PlayFrames(mixer, 3), ElementsAre(0.25, 0.25, 0.5, 0.5, 0.25, 0.25));
    EXPECT_TRUE(IsSoundPlaying(sound));
}

TEST_F(MixerTest, OnlyTheFirstHalfSecondIsResumed) {
    for (const auto& [played, position] : {std::pair{22050, 22050u}, {22051, 0u}}) {
        SoundSlot& sound = AddSound(std::vector<int16_t>(30000));
        PlaySoundSlot(sound, false);
        PlayFrames(mixer, played);
        StopSound(sound);
        PlayFrames(mixer, 10);
        PlaySoundSlot(sound, false);
        EXPECT_EQ(sound.cursor.load().position, position);
    }
}

TEST_F(MixerTest, VolumeAndPan) {
    struct Case {
        float volume, pan, left, right;
    };
    SoundSlot& sound = AddSound({16384});
    for (const Case& c : {Case{0.5f, 0.5f, 0.2028f, 0.2028f}, Case{0.005f, 0.5f, 0, 0},
                          Case{7, 0.25f, 1, 0.0032f}, Case{-1, 0.5f, 0, 0}, Case{1, 9, 0, 1}}) {
        SCOPED_TRACE(c.volume);
        SetSoundVolume(sound, c.volume);
        SetSoundPan(sound, c.pan);
        PlaySoundSlot(sound, false);
        const std::vector<float> frame = PlayFrames(mixer, 1);
        EXPECT_NEAR(2 * frame[0], c.left, 1e-4);
        EXPECT_NEAR(2 * frame[1], c.right, 1e-4);
    }
}

// As when somebody turns the head.
TEST_F(MixerTest, SoundsGlideToTheOtherSideWhileTheyPlay) {
    SoundSlot& sound = AddSound(std::vector<int16_t>(100, 16384));
    SetSoundPan(sound, 0.25f);
    PlaySoundSlot(sound, true);
    float last = PlayFrames(mixer, 50)[0];
    EXPECT_NEAR(last, 0.5f, 1e-3);
    SetSoundPan(sound, 0.75f);
    const std::vector<float> frames = PlayFrames(mixer, SOUND_RATE / 5);
    for (size_t i = 0; i < frames.size(); i += 2) {
        ASSERT_LT(std::abs(frames[i] - last), 0.001f) << i;
        last = frames[i];
    }
    EXPECT_NEAR(last, 0.0016f, 1e-3);
    EXPECT_NEAR(frames.back(), 0.5f, 1e-3);
}

TEST_F(MixerTest, SlotsRunOutAndComeBack) {
    for (int i = 0; i < maxSoundSlots; i++) {
        PlaySoundSlot(AddSound({1000}), true);
    }
    EXPECT_THAT(PlayFrames(mixer, 1), Each(1));
    EXPECT_EQ(CreateSoundBuffer(mixer.slots, 2), nullptr);
    FreeSound(mixer.slots, mixer.slots.soundSlots[7]);
    SoundSlot& sound = AddSound({1});
    EXPECT_EQ(sound.index, 7);

    ShutdownSound(mixer);
    EXPECT_EQ(CreateSoundBuffer(mixer.slots, 2), nullptr);
    PlaySoundSlot(sound, true);
    ASSERT_TRUE(InitSound(mixer));
    EXPECT_THAT(PlayFrames(mixer, 1), Each(0));
}

TEST_F(MixerTest, SongsFollowEachOtherOrRepeat) {
    EXPECT_FALSE(StartMusicPlayer(mixer.music));
    AddSong(MakeMod({{0, 428, 1}}));
    ASSERT_TRUE(StartMusicPlayer(mixer.music));
    EXPECT_THAT(PlayFrames(mixer, 1), Each(0.0625));
    AddSong(MakeXm({}));
    PlayFrames(mixer, patternFrames - 1);
    EXPECT_EQ(mixer.levels.musicLevelLeft, 2048);
    EXPECT_THAT(PlayFrames(mixer, musicBlockFrames), Each(0));
    EXPECT_EQ(mixer.levels.musicLevelLeft, 0);

    // Loading leaves the song that plays.
    AddSong(MakeS3m({}));
    SetMusicSwitchMode(mixer.music, MusicSwitch::SameModule);
    PlayFrames(mixer, patternFrames);
    EXPECT_EQ(CurrentMusicModule(mixer.music)->format, ModuleFormat::Xm);

    EXPECT_FALSE(SelectMusicModule(mixer.music, 3));
    EXPECT_TRUE(SelectMusicModule(mixer.music, 0));
    EXPECT_THAT(PlayFrames(mixer, 1), Each(0.0625));
    KillMusicPlayer(mixer.music);
    EXPECT_THAT(PlayFrames(mixer, 1), Each(0));
    EXPECT_EQ(CurrentMusicModule(mixer.music), nullptr);

    for (int i = 0; i < maxMusicModules; i++) {
        AddSong(MakeMod({}));
    }
    EXPECT_FALSE(LoadMusicData(mixer.music, MakeMod({}), reason));
}

TEST_F(MixerTest, SongsFade) {
    AddSong(MakeMod({{0, 428, 1}}));
    StartMusicPlayer(mixer.music);
    const auto volumeAfter = [&](int blockCount) {
        return PlayFrames(mixer, blockCount * musicBlockFrames).back() * 16;
    };
    SetMusicFadeMode(mixer.music, MusicFade::Out);
    EXPECT_NEAR(volumeAfter(5), 0.5, 0.04);
    EXPECT_EQ(volumeAfter(6), 0);
    SetMusicMaxVolume(mixer.music, 0.75f);
    SetMusicFadeMode(mixer.music, MusicFade::In);
    EXPECT_NEAR(volumeAfter(3), 0.3, 0.04);
    EXPECT_EQ(volumeAfter(9), 0.75f);
}

TEST_F(MixerTest, StreamsLoopWithoutAGapAndClip) {
    constexpr int length = 5000;
    const Bytes file = MakeOgg(44100, 2, length);
    EXPECT_NE(OpenOggMemory(mixer.stream, Bytes(99), true), nullptr);
    ASSERT_EQ(OpenOggMemory(mixer.stream, file, true), nullptr);
    EXPECT_STREQ(OpenOggMemory(mixer.stream, file, false), "Close OGG player before");
    const std::vector<float> first = PlayFrames(mixer, length);
    EXPECT_NEAR(first[2 * 2025], 0.5, 0.05);
    EXPECT_NEAR(first[2 * 2025 + 1], 0, 0.05);
    PlayFrames(mixer, 20 * length);
    EXPECT_EQ(PlayFrames(mixer, length), first);
    SetOggVolume(mixer.stream, 4);
    EXPECT_NEAR(PlayFrames(mixer, length)[2 * 2025], 1, 1e-4);

    StopOgg(mixer.stream);
    SetOggVolume(mixer.stream, 1);
    ASSERT_EQ(OpenOggMemory(mixer.stream, file, false), nullptr);
    EXPECT_EQ(PlayFrames(mixer, length), first);
    EXPECT_THAT(PlayFrames(mixer, 100), Each(0));
}

// For the sanitizers.
TEST(Mixer, ThingsComeAndGoWhileAnotherThreadMixes) {
    Mixer mixer(std::make_unique<HastyOutput>());
    ASSERT_TRUE(InitSound(mixer));
    const SharedBytes ogg = MakeOgg(44100, 1, 3000);
    const SharedBytes song = MakeMod({{0, 428, 1}});
    std::string reason;
    for (int i = 0; i < 100; i++) {
        ASSERT_EQ(OpenOggMemory(mixer.stream, ogg, i % 2 == 0), nullptr);
        ASSERT_TRUE(LoadMusicData(mixer.music, song, reason));
        ASSERT_TRUE(StartMusicPlayer(mixer.music));
        SelectMusicModule(mixer.music, LoadMusicData(mixer.music, song, reason).value());
        SoundSlot& sound = *CreateSoundBuffer(mixer.slots, 20000);
        PlaySoundSlot(sound, true);
        while (sound.cursor.load().position == 0) {
            std::this_thread::yield();
        }
        FreeSound(mixer.slots, sound);
        KillMusicPlayer(mixer.music);
        StopOgg(mixer.stream);
    }
}

} // namespace
