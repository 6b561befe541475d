// A game plays the second time as it did the first time, and leaves the project as it was: shown
// with the test scripts of all subjects and the examples of all pages.

#include <filesystem>

#include "engine/scene/projects/project_writer.h"
#include "engine/scriptapi/all/script_functions.h"
#include "engine/scriptapi/testing/tests/subject_tests.h"
#include "platform/files/files.h"

namespace {

// What a user sees and has of a game.
struct Play {
    std::vector<std::string> logged;
    std::vector<uint8_t> saved;
    std::vector<uint8_t> picture; // of the editor, after the stop
};

std::vector<uint8_t> SavedBytes(TestGame& game) {
    const TemporaryFolder folder{testing::TempDir()};
    const std::string path = JoinPath(folder.Path(), "saved.ovq");
    std::string error;
    EXPECT_TRUE(SaveProjectFile(game.scene, path, {.unpackedBlocks = true}, error)) << error;
    return ReadWholeFile(path).value_or(std::vector<uint8_t>());
}

std::vector<uint8_t> EditorPicture(TestGame& game) {
    ImageBuffer picture;
    BeginFrame(game.device);
    DrawGameView(game.session);
    EXPECT_TRUE(ReadBackBuffer(game.device, picture));
    return {picture.pixels.begin(), picture.pixels.end()};
}

// What the user has of the project between two games.
Play Look(TestGame& game) {
    return {std::exchange(game.logged, {}), SavedBytes(game), EditorPicture(game)};
}

class PlayedTwice : public testing::TestWithParam<TestScript> {};

TEST_P(PlayedTwice, IsTheSame) {
    auto [options, frames] = WishesOfTestScript(GetParam().text);
    options.bind = BindScriptFunctions;
    options.picture = true;
    TestGame game(options);
    game.Compile(GetParam().text);
    const Play before = Look(game);
    // What a game writes into files, the project's packed ones and the clipboard is there to stay,
    // and no project has clones: each play finds all that as the first one did.
    const auto restore = [&game, clones = game.scene.clones, packed = game.scene.packedFiles] {
        game.scene.clones = clones;
        game.scene.packedFiles = packed;
        game.clipboard.clear();
        for (const auto& file : std::filesystem::directory_iterator(game.folder.Path())) {
            std::filesystem::remove_all(file);
        }
    };
    std::array<Play, 2> plays;
    for (Play& play : plays) {
        game.Start();
        game.Frames(frames);
        game.Stop();
        restore();
        play = Look(game);
    }
    const auto& [first, second] = plays;
    EXPECT_EQ(first.logged, second.logged);
    EXPECT_TRUE(before.saved == first.saved) << "The project has changed.";
    EXPECT_TRUE(first.saved == second.saved) << "The project has changed with the second play.";
    EXPECT_TRUE(before.picture == first.picture) << "The picture has changed.";
    EXPECT_TRUE(first.picture == second.picture) << "The picture has changed with the second play.";
}

std::string TestName(const testing::TestParamInfo<TestScript>& info) {
    std::string name = info.param.name;
    std::ranges::replace_if(
        name, [](char c) { return !std::isalnum(static_cast<unsigned char>(c)); }, '_');
    return name;
}

INSTANTIATE_TEST_SUITE_P(All, PlayedTwice, testing::ValuesIn(AllTestScripts()), TestName);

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
