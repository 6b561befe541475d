#include "editor/projects/game_commands.h"

#include <gtest/gtest.h>

#include "editor/projects/project_opening.h"
#include "editor/projects/scene_tabs.h"
#include "editor/projects/tests/editor_fixture.h"
#include "engine/game/scene_render.h"
#include "engine/scene/drawing/drawing_state.h"
#include "engine/scene/drawing/scene_view.h"
#include "engine/scene/projects/project_reader.h"
#include "engine/session/game_run.h"
#include "platform/files/files.h"

namespace {

class GameCommands : public testing::Test {
protected:
    void SetUp() override {
        program.folders = FindProgramFolders();
        program.folders.backups = folder.Path();
        program.device.options = {.programFolder = program.folders.program,
                                  .cacheFolder = folder.Path(),
                                  .gpu = {.softwareDriver = true}};
        ASSERT_TRUE(CreateOrResizeDevice(program.device, 96, 64)) << program.device.error;
        ASSERT_TRUE(CreateScene(program));
        std::string error;
        ASSERT_TRUE(OpenProjectNow(program, Sample() + ".ovq", error)) << error;
    }
    std::string Sample() const { return program.folders.program + "/projects/carousel"; }
    Session& Current() { return CurrentSession(program); }
    SceneRecord& Scene() { return *Current().scenes->mainScene; }
    std::vector<uint8_t> Picture() {
        BeginFrame(program.device);
        DrawSceneView(Current(), 96, 64);
        ImageBuffer picture;
        EXPECT_TRUE(ReadBackBuffer(program.device, picture));
        return picture.pixels;
    }

    const TemporaryFolder folder{testing::TempDir()};
    EditorProgram program;
};

} // namespace

// The project that ships with the program moves its objects and the eye, and all return.
TEST_F(GameCommands, PlaysTheSampleProject) {
    const std::vector<uint8_t> before = Picture();
    const Vec3 start = {Scene().addedObjects[0]->x, 0, Scene().addedObjects[0]->z};
    const int yaw = Scene().orbitAngles.yaw;
    DoPlayGame(program);
    ASSERT_TRUE(Current().game->gameRunActive);
    for (int i = 0; i < 3; i++) {
        Current().game->lastFrame -= 0.5;
        PlayGames(program);
    }
    EXPECT_EQ(Current().game->error, "");
    const Object3D& thing = *Scene().addedObjects[0];
    EXPECT_GT(Vec3Length(Vec3{thing.x, 0, thing.z} - start), 1);
    EXPECT_NE(Scene().orbitAngles.yaw, yaw);
    EXPECT_NE(Picture(), before);

    DoPlayGame(program);
    EXPECT_FALSE(Current().game->gameRunActive);
    EXPECT_EQ(Picture(), before);
}

// Whoever edits one project finds the game of another as it was left.
TEST_F(GameCommands, OthersWaitWhileAProjectIsEdited) {
    DoPlayGame(program);
    Session& playing = Current();
    ASSERT_TRUE(CreateScene(program));
    ShowSceneTab(program, 1);
    const double lastFrame = playing.game->lastFrame;
    PlayGames(program);
    EXPECT_EQ(playing.game->lastFrame, lastFrame);
}

// Another project ends the game of the one before, and has its own script.
TEST_F(GameCommands, OpeningEndsTheGame) {
    DoPlayGame(program);
    std::string error;
    ASSERT_TRUE(ShowProjectNow(program, Project(), "/games/empty.ovq", {}, error)) << error;
    EXPECT_FALSE(Current().game->gameRunActive);
    EXPECT_EQ(Current().game->scripts.programs[0], nullptr);
}

// The file is made anew when its script changes: see the target sample_project.
TEST_F(GameCommands, SampleHoldsItsScript) {
    EXPECT_EQ(ReadTextFile(Sample() + ".txt"), Scene().scripts[0]);
}

using GameErrors = EditorTest;

TEST_F(GameErrors, EndTheGameAndLeaveTheProjectAsItWas) {
    Scene().scripts[0] =
        "void OPEN() { setAddedXYZ(0, 9, 9, 9); }\nvoid CLOSE() {}\n"
        "void LOOP() {\n getX(-1);\n}";
    const std::vector<uint8_t> before = SavedBytes();
    CompileScriptCommand(program);
    DoPlayGame(program);
    CompileScriptCommand(program);
    PlayGames(program);
    EXPECT_EQ(TakeMessages(),
              "Animation Script has been compiled.\nYou cannot compile script when running.\n"
              "Runtime Error in Script\n\nLine 4: Number of -World Objects- is overpassed. In "
              "calling function \"getX(...)\".");
    EXPECT_FALSE(CurrentSession(program).game->gameRunActive);
    EXPECT_EQ(CurrentEditor(program).scriptErrors.shownLine, 4);
    EXPECT_TRUE(SavedBytes() == before);
}
