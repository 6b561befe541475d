// A game plays the second time as it did the first time, whatever was played before, and leaves the
// project as it was.

#include <filesystem>

#include "engine/scene/projects/project_writer.h"
#include "engine/scene/snapshots/scene_snapshot.h"
#include "engine/scriptapi/all/script_functions.h"
#include "engine/scriptapi/testing/tests/subject_tests.h"
#include "platform/files/files.h"

namespace {

std::vector<uint8_t> SavedBytes(TestGame& game) {
    const TemporaryFolder folder{testing::TempDir()};
    const std::string path = JoinPath(folder.Path(), "saved.ovq");
    const SceneSnapshot unsaved = TakeSnapshot(game.scene, {}); // saving adds flat height maps
    std::string error;
    EXPECT_TRUE(SaveProjectFile(game.scene, path, {.unpackedBlocks = true}, error)) << error;
    RestoreSnapshot(game.scene, unsaved, {});
    return ReadWholeFile(path).value_or(std::vector<uint8_t>());
}

std::vector<uint8_t> ShownPixels(TestGame& game) {
    ImageBuffer picture;
    BeginFrame(game.device);
    DrawGameView(game.session);
    EXPECT_TRUE(ReadBackBuffer(game.device, picture));
    return {picture.pixels.begin(), picture.pixels.end()};
}

// Each one twice in a row, in one program.
void PlayAllTestScripts(TestScene scene) {
    TestGame game({.bind = BindScriptFunctions, .scene = scene, .picture = true, .fonts = true});
    std::vector<uint8_t> saved = SavedBytes(game), shown = ShownPixels(game);
    // No project has clones, and what games write into files, the project's packed ones and the
    // clipboard is there to stay.
    const std::vector<Clone> clones = game.scene.clones;
    const std::vector<PackedFile> packedFiles = game.scene.packedFiles;
    for (const auto& [name, text] : AllTestScripts()) {
        const auto [options, frames] = WishesOfTestScript(text);
        if (options.scene != scene) {
            continue;
        }
        game.Compile(text);
        game.scene.scripts[0].clear();
        for (const char* play : {", first play", ", second play"}) {
            SCOPED_TRACE(name + play);
            game.logged.clear();
            game.Start();
            game.Frames(frames);
            game.Stop();
            CheckTestLog(game.logged, text);
            EXPECT_EQ(std::exchange(game.messages, ""), "");

            game.scene.clones = clones;
            game.scene.packedFiles = packedFiles;
            game.clipboard.clear();
            for (const auto& file : std::filesystem::directory_iterator(game.folder.Path())) {
                std::filesystem::remove_all(file);
            }
            EXPECT_TRUE(std::exchange(saved, SavedBytes(game)) == saved) << "The project changed.";
            EXPECT_TRUE(std::exchange(shown, ShownPixels(game)) == shown) << "The picture changed.";
        }
    }
}

TEST(TestScripts, PlayTwiceInOneProgram) {
    PlayAllTestScripts(TestScene::Full);
}

TEST(TestScripts, PlayTwiceInAnEmptyScene) {
    PlayAllTestScripts(TestScene::Empty);
}

// The little that a game leaves to the next one.
TEST(NextGame, FindsWhatIsToStay) {
    struct Case {
        const char* name;
        const char* first;
        const char* second;
        const char* logged;
    };
    for (const Case& c :
         {Case{"banks of clones", "registerCloneMethod(0, \"OPEN\"); bankClonesSet(3);",
               "setNBClones(0); bankClonesGet(3); LOGi(getNumClones());", "4"},
          Case{"the selected body of the plane", "addDynamicBall(2); setDynamicInstance(0);",
               "setProp(1, 2, 0); LOGall(getPropR(), getPropX(), addDynamic());", "2 1 1"}}) {
        SCOPED_TRACE(c.name);
        TestGame game({.bind = BindScriptFunctions});
        game.Run(c.first);
        game.Frames();
        game.Run(c.second);
        game.Frames(); // without the first game's methods
        EXPECT_THAT(game.logged, testing::ElementsAre(c.logged));
    }
}

} // namespace
