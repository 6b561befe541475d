#include "engine/scriptapi/sound/game_sound.h"
#include "engine/scriptapi/testing/tests/test_game.h"
#include "engine/sound/tests/test_sounds.h"
#include "platform/files/files.h"

namespace {

using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;

constexpr int rowFrames = 6 * 882;

class NoDevice final : public AudioOutput {
public:
    bool Start(AudioSource) override { return false; }
    void Stop() override {}
    bool FollowsClock() const override { return true; }
};

struct SoundGame : TestGame {
    SoundGame() : TestGame({.scene = TestScene::Empty}) {
        host.mixer = std::make_shared<Mixer>(std::make_unique<AudioMemory>());
        Pack("flat.wav", MakeWav(std::vector<int16_t>(1000, 16384)));
        Pack("song.mod", MakeMod({{0, 428, 1}, {2, 214, 1, 12, 0}}, 2));
        Pack("silent.mod", MakeXm({}));
        Pack("tone.ogg", MakeOgg(44100, 1, 3000));
    }
    void Pack(const std::string& name, const Bytes& file) {
        scene.packedFiles.push_back({name, file});
    }
    std::vector<float> Hear(int frameCount = 1) { return PlayFrames(*host.mixer, frameCount); }
    const std::vector<int16_t>& Samples(int sound) {
        return RunShare<GameSound>(session).scriptSounds[sound]->samples;
    }
};

TEST(SoundFunctions, FilesComeFromTheProjectFirstAndBadOnesChangeNothing) {
    SoundGame game;
    const std::string folder = WorkFolder(game.session.project);
    ASSERT_TRUE(MakeFolder(folder + "/Sounds"));
    ASSERT_TRUE(SaveWholeFile(folder + "/flat.wav", MakeWav(std::vector<int16_t>(5))));
    ASSERT_TRUE(SaveWholeFile(folder + "/Sounds/Step.wav", MakeWav(std::vector<int16_t>(7))));
    EXPECT_THAT(game.Run(R"(
        LOGi(playSound(0, 0));
        LOGi(initSound());
        loadSound(0, "flat.wav");
        loadSound(1, "sounds\STEP.WAV");
        LOGerror(loadSound(0, "song.mod"));
        LOGerror(loadSound(0, "none.wav"));
        LOGerror(loadSound(256, "flat.wav"));
        LOGerror(loadMusic(0, "flat.wav"));
        LOGerror(loadOGG("flat.wav", 0));
        LOGerror(playSound(2, 0));)"),
                ElementsAre("0", "1", "-1: Error file song.mod is no WAV file.",
                            HasSubstr("/none.wav not found."), "-1: Parameters not initialized.",
                            "-1: Error file flat.wav is no MOD, S3M or XM song.",
                            "-1: Error file flat.wav holds no Ogg Vorbis music.",
                            "-1: Parameters not initialized."));
    EXPECT_EQ(game.Samples(0).size(), 1000u);
    EXPECT_EQ(game.Samples(1).size(), 7u);
}

TEST(SoundFunctions, TheStopEndsAndFreesEverything) {
    SoundGame game;
    // More often than there are slots and places for songs, in one game and in many.
    for (int run = 0; run <= maxMusicModules; run++) {
        ASSERT_THAT(game.Run(R"(
            int i;
            initSound();
            for (i = 0; i < 600; i++) loadSound(i % 20, "flat.wav");
            playSound(0, 1);
            loadMusic(0, "song.mod");
            initMusicPlayer();
            loadOGG("tone.ogg", 1);)"),
                    ElementsAre());
    }
    EXPECT_NEAR(game.Hear(2026).back(), 0.5 + 0.0625 + 0.5, 0.07);
    game.Stop();
    EXPECT_THAT(game.Hear(), Each(0));
    EXPECT_EQ(game.host.mixer->slots.soundSlots[0].index, -1);
}

TEST(SoundFunctions, WithoutADeviceGamesRunInSilence) {
    SoundGame game;
    game.host.mixer = std::make_shared<Mixer>(std::make_unique<NoDevice>());
    EXPECT_THAT(game.Run(R"(
        LOGall(initSound(), loadSound(0, "flat.wav"), playSound(0, 1), isPlayingSound(0));
        LOGall(loadMusic(0, "song.mod"), initMusicPlayer(), playMusic(0), getMusicVoices());
        LOGall(loadOGG("tone.ogg", 1), createSampleMusic(0, "song.mod", 0, 1), killSound());)"),
                ElementsAre("0 0 0 0", "0 0 0 4", "0 -1 0"));
}

TEST(SoundFunctions, TwoGamesShareTheMixer) {
    SoundGame first;
    SoundGame second;
    second.host.mixer = first.host.mixer;
    first.Run(R"(initSound(); loadMusic(0, "song.mod"); initMusicPlayer(); playMusic(0);)");
    second.Run(R"(initSound(); loadSound(0, "flat.wav"); playSound(0, 1);
                  loadMusic(0, "silent.mod"); playMusic(0); killMusicPlayer();)");
    EXPECT_THAT(first.Hear(), Each(0.5625));
    first.Stop();
    EXPECT_THAT(first.Hear(), Each(0.5));
}

TEST(SoundFunctions, PlacedSoundsFollowTheCamera) {
    struct Case {
        const char* name;
        const char* places;
        int volume;
        int pan;
    };
    for (const Case& c : {
             Case{"near, ahead", "at(100, 10);", 0, 0},
             Case{"to the right", "at(140, 0);", -2773, 5000},
             Case{"the nearest of two", "at(140, 0); at(90, 0);", 0, -5000},
             Case{"moved away", "away();", -2773, 5000},
             Case{"far", "at(100, 60);", -5991, 0},
             Case{"too far to count", "at(200, 0);", -1386, 0},
         }) {
        SCOPED_TRACE(c.name);
        SoundGame game;
        game.Run(std::string(R"(initSound(); loadSound(3, "flat.wav"); setVolumeSound(3, 0.5);
                                playSound(3, 1);)") +
                     c.places,
                 "void at(float x, float z) { vector p; p.Init(x, 0, z); set3DSound(3, p, 1); }"
                 "void away() { int x; for (x = 100; x < 141; x++) at(x, 0); }");
        game.scene.camera = {100, 0, 0};
        Mat4LookAlong(game.scene.viewMatrix, game.scene.camera, {0, 0, 1}, 0);
        RunGameHooks(game.session, GameMoment::AfterLoop);
        const SoundSlot& sound = *RunShare<GameSound>(game.session).scriptSounds[3];
        EXPECT_EQ(sound.volume, c.volume);
        EXPECT_NEAR(sound.pan, c.pan, 1);
    }
}

// There floats are half a unit apart.
TEST(SoundFunctions, PlacedSoundsComeFromTheSameSideAtMapCoordinates) {
    std::vector<int> pans;
    for (const Vec3& eye : {Vec3(), Vec3{457812, 0, 5428340}}) {
        SoundGame game;
        game.Run(R"(initSound(); loadSound(3, "flat.wav"); playSound(3, 1);)");
        GameSound& sound = RunShare<GameSound>(game.session);
        AddSound3DRequest(sound.sound3DList, {.sound = 3, .position = eye + Vec3{1, 0, 1}});
        game.scene.camera = eye;
        Mat4LookAlong(game.scene.viewMatrix, eye, {-1, 0, 3}, 0);
        RunGameHooks(game.session, GameMoment::AfterLoop);
        pans.push_back(sound.scriptSounds[3]->pan);
    }
    EXPECT_GT(pans[0], 1000);
    EXPECT_NEAR(pans[1], pans[0], 1);
}

TEST(SoundFunctions, SourcesThatMoveLeaveNothingBehind) {
    SoundGame game;
    game.Compile(
        "int way;"
        "void at(float x) { vector p; p.Init(x, 0, 0); set3DSound(0, p, 1); }"
        "void both() { at(way); at(1000 - way); way = way + 20; }"
        "void OPEN() { initSound(); loadSound(0, \"flat.wav\"); playSound(0, 1); both(); }"
        "void LOOP() { both(); }");
    game.Start();
    game.Frames(10);
    std::vector<float> places;
    for (const Sound3DRequest& request : RunShare<GameSound>(game.session).sound3DList) {
        places.push_back(request.position.x);
    }
    EXPECT_THAT(places, ElementsAre(200, 800));
}

// Fires that are lit one after the other all burn, but a door is heard where it opened last.
TEST(SoundFunctions, LaterSourcesJoinTheFirstUnlessItStartsOver) {
    for (const auto& [loops, places] : {std::pair(1, 2u), std::pair(0, 1u)}) {
        SoundGame game;
        game.Compile(
            "int frame;"
            "void at(float x) { vector p; p.Init(x, 0, 0); playSound(0, " +
            std::to_string(loops) +
            "); set3DSound(0, p, 1); }"
            "void OPEN() { initSound(); loadSound(0, \"flat.wav\"); at(0); }"
            "void LOOP() { frame++; if (frame == 30) at(50); }");
        game.Start();
        game.Frames(40);
        EXPECT_EQ(RunShare<GameSound>(game.session).sound3DList.size(), places) << loops;
    }
}

TEST(SoundFunctions, SoundsThatStartAnewHaveNoPlace) {
    for (const char* end : {"stopSound(0);", "freeSound(0); loadSound(0, \"flat.wav\");",
                            "loadSound(0, \"flat.wav\");"}) {
        SoundGame game;
        game.Compile(std::string("int n; vector p; void OPEN() { initSound();"
                                 "loadSound(0, \"flat.wav\"); playSound(0, 1); }"
                                 "void LOOP() { n++; if (n == 1) set3DSound(0, p, 1);"
                                 "if (n == 2) {") +
                     end + "playSound(0, 1); } }");
        game.Start();
        const std::vector<Sound3DRequest>& places = RunShare<GameSound>(game.session).sound3DList;
        game.Frames(1);
        EXPECT_EQ(places.size(), 1u) << end;
        game.Frames(1);
        EXPECT_THAT(places, testing::IsEmpty()) << end;
    }
}

TEST(SoundFunctions, PlacesThatAreNoNumbersAreLeftOut) {
    SoundGame game;
    game.Compile(
        "void OPEN() { initSound(); loadSound(0, \"flat.wav\"); playSound(0, 1); }"
        "void LOOP() { vector p; p.Init(sqrt(0 - 1), 0, 0); set3DSound(0, p, 1); }");
    game.Start();
    game.Frames(10);
    EXPECT_THAT(RunShare<GameSound>(game.session).sound3DList, testing::IsEmpty());
}

TEST(SoundFunctions, EachShotIsHeard) {
    SoundGame game;
    game.Compile(
        "void OPEN() { initSound(); loadSound(0, \"flat.wav\"); playSound(0, 0); }"
        "void LOOP() { playSound(0, 0); }");
    game.Start();
    game.Hear(500);
    const SoundSlot& sound = *RunShare<GameSound>(game.session).scriptSounds[0];
    EXPECT_EQ(sound.cursor.load().position, 500u);
    game.Frames();
    EXPECT_EQ(sound.cursor.load().position, 0u);
    EXPECT_TRUE(IsSoundPlaying(sound));
}

TEST(SoundFunctions, RecordingsAreCutAndPutTogether) {
    std::vector<int16_t> words;
    for (const int16_t word : {1000, 2000, 20000}) {
        words.insert(words.end(), 2000, 5);
        words.insert(words.end(), 300, word);
    }
    SoundGame game;
    game.Pack("words.wav", MakeWav(words));
    EXPECT_THAT(game.Run(R"(
        int list[4] = {1, 555, 0, -1}, last[1] = {2}, none[1] = {-1}, wrong[1] = {512};
        initSound();
        LOGall(loadWavMemory(5, "words.wav", 1), getNumPlages(5));
        LOGall(composeSound(0, 5, 100, "list"), composeSoundFactor(1, 5, 0, "last", 2));
        LOGall(composeSound(2, 5, 0, "none"), composeSound(2, 5, 0, "missing"));
        LOGerror(composeSound(2, 5, 0, "wrong"));
        setSilencePlagesInterval(5, 3, 6000, 99999);
        composeSound(2, 5, 0, "last");
        setSilencePlages(1500, 3000);
        loadWavMemory(5, "words.wav", 1);
        LOGi(getNumPlages(5));
        freeWavMemory(5);
        LOGi(getNumPlages(5));
        LOGerror(getNumPlages(128));)"),
                ElementsAre("6900 3", "0 0", "-1 -1", "-1: Parameters Invalid.", "1", "-1",
                            "-1: There is 0..128 possible sound decomposition."));
    const std::vector<int16_t>& sentence = game.Samples(0);
    // No three loud samples begin at the last two of a word: they count as silence.
    EXPECT_EQ(sentence.size(), 398u + 10000 + 398);
    EXPECT_THAT((std::array{sentence[150], sentence[350], sentence[10550]}),
                ElementsAre(2000, 0, 1000));
    EXPECT_EQ(game.Samples(1)[150], INT16_MAX);
    EXPECT_EQ(game.Samples(2).size(), 900u);
}

TEST(SoundFunctions, SoundsFromStringsAndSongs) {
    SoundGame game;
    EXPECT_THAT(game.Run(R"(
        char bytes[4] = {1, 2, 255, 255};
        initSound();
        LOGall(createSound(0, "bytes", 8), createSound(1, "missing", 8));
        createSampleMusic(1, "song.mod", 1, 10);
        createSampleMusicInterval(2, "song.mod", 0, 10);
        LOGi(createSampleMusic(3, "song.mod", 2, 10));)"),
                ElementsAre("0 -1", "-1"));
    EXPECT_THAT(game.Samples(0), ElementsAre(513, -1, 0, 0));
    EXPECT_EQ(game.Samples(1).size(), 64u * rowFrames);
    EXPECT_EQ(game.Samples(1)[0], 2048);
    EXPECT_EQ(game.Samples(2).size(), 441000u);
}

TEST(MusicFunctions, ScriptsReadTheSongAndWhereItIs) {
    SoundGame game;
    game.Compile(R"(
        void OPEN() {
            char name[40] = "unchanged";
            initSound();
            getMusicSampleString(1, name);
            LOGall(getMusicVoices(), getMusicNoteAt(0, 0, 0), name);
            initMusicPlayer();
            loadMusic(0, "silent.mod");
            loadMusic(7, "song.mod");
            playMusic(7);
            setMusicVolume(0.5);
            getMusicSampleString(1, name);
            LOGall(getMusicVoices(), getMusicNumberSamples(), name);
            LOGall(getMusicNoteAt(0, 1, 2), getMusicNotePeriodAt(0, 1, 2), getMusicSampleAt(0, 1, 2),
                   getMusicEffectAt(0, 1, 2), getMusicNoteAt(1, 1, 2), getMusicNoteAt(4, 2, 64));
        }
        void LOOP() { LOGall(getMusicPattern(), getTrackRow()); })");
    game.Start();
    EXPECT_THAT(game.Hear(), Each(0.03125));
    game.Hear(67 * rowFrames);
    game.Frames();
    EXPECT_THAT(game.logged,
                ElementsAre("0 0 unchanged", "4 31 a flat line", "61 214 1 12 -1 0", "1 3"));
}

TEST(MusicFunctions, PackedStreamsCanBeStopped) {
    SoundGame game;
    game.Compile(R"(void OPEN() { initSound(); loadOGG("tone.ogg", 1); volumeOGG(0.5); }
                    void LOOP() { stopOGG(); })");
    game.Start();
    EXPECT_NEAR(game.Hear(3000 + 2026).back(), 0.25, 0.03);
    game.Frames();
    EXPECT_THAT(game.Hear(100), Each(0));
}

TEST(BeatFunctions, AJumpOfTheLevelsIsABeat) {
    SoundGame game;
    game.Compile(R"(void LOOP() {
        goldSynchro();
        LOGall(goldSynchroBeat(), goldSynchroBeatTime(), goldSynchroOsc(), goldSynchroCord1(),
               goldSynchroCord3(), goldSynchroCord4());
    })");
    game.Start();
    // Silence is 100, which is far from the 0 that the follower starts with.
    for (const int level : {0, 0, 0, 3000, 10000}) {
        game.host.mixer->levels.musicLevelLeft = game.host.mixer->levels.musicLevelRight = level;
        game.Frames();
    }
    EXPECT_THAT(game.logged, ElementsAre("1 1 -0.03 0 1 0", "0 1 -0.06 0 0 0", "0 1 -0.09 1 0 0",
                                         "0 1 -0.12 1 0 1", "1 2 -0.09 1 1 0"));
}

// Of a game whose frames last so many 60ths of a second.
int CountBeats(float step, int time, int (*levelAt)(float time)) {
    SoundGame game;
    game.session.game->fixedFrameStep = step;
    game.Compile(R"(int beats;
                    void OPEN() { goldSynchroParams(5, 10); }
                    void LOOP() { goldSynchro(); beats += goldSynchroBeat(); }
                    void CLOSE() { LOGi(beats); })");
    game.Start();
    for (float now = step; now <= static_cast<float>(time); now += step) {
        MusicLevels& levels = game.host.mixer->levels;
        levels.musicLevelLeft = levels.musicLevelRight = levelAt(now);
        game.Frames();
    }
    game.Stop();
    return game.logged.size() == 1 ? std::stoi(game.logged[0]) : -1;
}

TEST(BeatFunctions, SlowAndFastGamesHearAsManyBeats) {
    const auto growing = [](float time) { return static_cast<int>(2000 * time); };
    EXPECT_NEAR(CountBeats(1, 20, growing), 20, 4);
    EXPECT_NEAR(CountBeats(0.25f, 20, growing), 20, 4);
    // The more of the time is beats, the less they count.
    const auto pulsing = [](float time) { return static_cast<int>(time) / 8 % 2 * 1000; };
    EXPECT_NEAR(CountBeats(1, 240, pulsing), 30, 2);
    EXPECT_NEAR(CountBeats(4, 240, pulsing), 30, 2);
}

} // namespace
