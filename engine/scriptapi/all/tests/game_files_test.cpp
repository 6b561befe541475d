// A game reads its files in the same way whether they lie beside it or were packed to be given
// away.

#include <filesystem>

#include "engine/image/jp2.h"
#include "engine/image/png.h"
#include "engine/scene/projects/project_writer.h"
#include "engine/scriptapi/all/script_functions.h"
#include "engine/scriptapi/testing/tests/test_game.h"
#include "engine/sound/mixer.h"
#include "engine/sound/tests/test_sounds.h"
#include "platform/files/files.h"

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace {

struct GameFiles : testing::Test {
    void Save(const std::string& name, const std::vector<uint8_t>& bytes) {
        const std::string path = JoinPath(game.folder.Path(), name);
        ASSERT_TRUE(MakeFolder(FolderOfPath(path)) && SaveWholeFile(path, bytes));
    }
    void Save(const std::string& name, std::string_view text) {
        Save(name, std::vector<uint8_t>(text.begin(), text.end()));
    }
    void Pack(const std::string& name, std::string_view text) {
        game.scene.packedFiles.push_back({name, std::vector<uint8_t>(text.begin(), text.end())});
    }
    // All files of the folder go into the project.
    void PackAll() {
        const std::string folder = game.folder.Path();
        for (const FolderEntry& entry : ListFolder(folder).value_or(std::vector<FolderEntry>())) {
            const std::string path = JoinPath(folder, entry.name);
            game.scene.packedFiles.push_back({entry.name, ReadWholeFile(path).value()});
            ASSERT_TRUE(DeleteFileAt(path));
        }
    }

    TestGame game{{.bind = BindScriptFunctions, .picture = true, .fonts = true}};
};

// Uncompressed, which no mark at its start tells.
std::vector<uint8_t> WhiteTga(uint8_t side) {
    std::vector<uint8_t> bytes(18 + 3 * side * side, 255);
    std::fill_n(bytes.begin(), 18, uint8_t{0});
    bytes[2] = 2;
    bytes[12] = bytes[14] = side;
    bytes[16] = 24;
    return bytes;
}

std::vector<uint8_t> SmallVideo() {
    ImageBuffer picture;
    EXPECT_TRUE(CreateImage(picture, 16, 16));
    const std::vector<uint8_t> frame = EncodeJp2Memory(picture, 100);
    std::vector<uint8_t> bytes = {1, 2, 3, 4, 5, 1, 0, 0, 0};
    for (int i = 0; i < 4; i++) {
        bytes.push_back(static_cast<uint8_t>(frame.size() >> (8 * i)));
    }
    bytes.insert(bytes.end(), frame.begin(), frame.end());
    return bytes;
}

} // namespace

TEST_F(GameFiles, AllFunctionsReadPackedOnes) {
    game.host.mixer = std::make_shared<Mixer>(std::make_unique<AudioMemory>());
    SceneRecord level;
    level.description = "A level";
    level.scripts[0] = "int Answer() { return 42; }\nvoid OPEN() {} void LOOP() {} void CLOSE() {}";
    std::string error;
    ASSERT_TRUE(SaveProjectFile(level, game.folder.Path() + "/level.ovq", {}, error)) << error;
    Save("sky.tga", WhiteTga(64));
    Save("sky.png", EncodePngRgb({std::vector<uint8_t>(4 * 64, 255), 8, 8}, 0));
    Save("film.video", SmallVideo());
    Save("step.wav", MakeWav(std::vector<int16_t>(1000, 16384)));
    Save("song.mod", MakeMod({{0, 428, 1}, {2, 214, 1, 12, 0}}, 2));
    Save("tone.ogg", MakeOgg(44100, 1, 3000));
    Save("rows.txt", "one\ntwo\n");
    Save("flat.shd",
         "[VERTEXFORMAT] XYZ DIFFUSE TEX0 [DEFINES] MATRIX PROJ; [TECHNIQUE] Flat [PASS0] "
         "[POSITION] oPos = iPos *4 PROJ; [DIFFUSE] oDiffuse = iDiffuse; [SHADER] Out.r = "
         "1.0; Out.g = Diffuse.g; Out.b = 0.0; Out.a = 1.0; [RENDER_STATE] Blend False [END]");

    constexpr const char* calls[] = {
        "LOGi(fileOpen(\"rows.txt\", READ)); fileGetS(0, \"s\"); LOG(s); LOGi(fileClose(0));",
        "LOGi(fileOpenPath(\"rows.txt\", READ)); LOGi(fileSize(0)); LOGi(fileClose(0));",
        "LOGi(fileOpenTemporary(\"rows.txt\", READ)); LOGi(fileSize(0)); LOGi(fileClose(0));",
        "LOGi(fileReadText(\"rows.txt\", \"s\"));",
        "LOGi(fileExists(\"rows.txt\"));",
        "LOGi(temporaryFileExists(\"rows.txt\"));",
        "LOGi(isAFile(\"rows.txt\"));",
        "LOGi(copyFile(\"rows.txt\", \"new.txt\")); LOGi(fileExists(\"new.txt\"));",
        "LOGi(ovqLoadHeader(\"level.ovq\", 0, \"s\")); LOG(s);",
        "LOGi(ovqLoadHeaderFullPath(\"level.ovq\", 0, \"s\")); LOG(s);",
        "LOGi(secondarySceneLoad(1, \"level.ovq\")); LOGi(secondarySceneExecuteMethod(1, "
        "\"Answer\"));",
        "LOGi(loadEnvironment(\"sky.tga\"));",
        "LOGi(petalsCreateClouds(0, \"sky.tga\", 1022, 10, -30)); LOGi(petalsGetNbParticles(0));",
        "LOGi(newDialog(\"d\", 0, 0, 64, 64)); newBitmap(0, 0, 0, 9, 9);"
        " LOGi(setBitmapFile(0, 0, \"sky.tga\"));",
        "LOGi(interface(0, 0, FILLTEXT, \"rows.txt\")); interface(0, 1, GETTEXT, s); LOG(s);",
        "LOGi(loadImage(0, \"sky.png\")); LOGi(valueImageW(0));",
        "LOGi(loadImageTexture(1, \"sky.png\"));",
        "LOGi(createFontFromImage(1, \"sky.png\", \"a\"));",
        "LOGi(loadVideo(0, \"film.video\"));",
        "initSound(); LOGi(loadSound(0, \"step.wav\")); LOGi(playSound(0, 0));",
        "initSound(); LOGi(loadWavMemory(0, \"step.wav\", 0));",
        "initSound(); LOGi(initMusicPlayer()); LOGi(loadMusic(0, \"song.mod\"));",
        "initSound(); LOGi(loadOGG(\"tone.ogg\", 0));",
        "LOGi(createShader(0, \"flat.shd\"));",
    };
    std::vector<std::vector<std::string>> besideIt;
    for (const bool isPacked : {false, true}) {
        if (isPacked) {
            PackAll();
        }
        for (size_t i = 0; i < std::size(calls); i++) {
            SCOPED_TRACE(calls[i]);
            const std::vector<std::string> logged = game.Run(calls[i], "char s[64];");
            EXPECT_THAT(logged, testing::Each(AllOf(Not(HasSubstr("rror")), Not("-1"))));
            if (isPacked) {
                EXPECT_EQ(logged, besideIt[i]);
            } else {
                besideIt.push_back(logged);
            }
            static_cast<void>(DeleteFileAt(game.folder.Path() + "/new.txt"));
        }
    }
}

// What a second text includes is asked of the project that has it.
TEST_F(GameFiles, ScenesMadeOfTextsFindTheFilesOfTheProject) {
    Pack("part.txt", "int Answer() { return fileExists($rows.txt$); }\n");
    Pack("rows.txt", "12345");
    game.scene.scripts[1] = "#include \"part.txt\"\nvoid OPEN() {} void LOOP() {} void CLOSE() {}";
    for (const char* call : {"secondarySceneFromScript", "secondarySceneClassFromScript"}) {
        EXPECT_THAT(game.Run(std::string(call) +
                             "(1, 1); LOGi(secondarySceneExecuteMethod(1, \"Answer\"));"),
                    ElementsAre("5"))
            << call;
    }
}

TEST_F(GameFiles, WhatTheGameHasWrittenComesFirst) {
    constexpr const char* store =
        R"(fileOpen("best.dat", WRITE); strcpy(s, "new"); fileWrite(0, "s");
                                     fileClose(0);)";
    constexpr const char* load = R"(fileReadText("best.dat", "s"); LOG(s);)";
    Pack("best.dat", "old");
    Save("best.dat", "mine");
    EXPECT_THAT(game.Run(load, "char s[4];"), ElementsAre("old"));
    game.Run(store, "char s[4];");
    EXPECT_THAT(game.Run(load, "char s[4];"), ElementsAre("new"));
}

TEST_F(GameFiles, FoldersKeepFilesOfOneNameApart) {
    Pack("l1/map.txt", "1");
    Pack("l2/map.txt", "22");
    EXPECT_THAT(game.Run(R"(LOGall(fileExists("l1/map.txt"), fileExists("l2\map.txt"),
                                   fileExists("saves/map.txt"), fileExists("map.txt"));
                            mkdir("l2"); chdir("l2"); LOGi(fileExists("map.txt"));
                            getdir(s); sprintf(t, "%s/map.txt", s); LOGi(fileExists(t));
                            chdir("..");)",
                         "char s[512], t[600];"),
                ElementsAre("1 2 -1 1", "2", "2"));
}
