#include "editor/commands/tests/command_fixture.h"
#include "editor/dialog_kit/dialog_check.h"
#include "editor/dialog_kit/file_browser.h"
#include "editor/dialogs/object_dialogs.h"
#include "editor/state/settings_file.h"
#include "engine/game/game_device.h"
#include "engine/scene/shown_shapes.h"
#include "engine/scene/updating/scene_update.h"
#include "engine/shapes/primitives.h"
#include "platform/ui/dialog.h"

class ViewingCommands : public CommandTest {
protected:
    void SetUp() override {
        CommandTest::SetUp();
        ResetProjectionDistance(program.device, program.layout.viewportWidth); // as frames do
    }
};
using HelpCommands = CommandTest;

TEST_F(ViewingCommands, MeasureTheObjectWhereItStands) {
    StartEmpty();
    auto mesh = std::make_unique<Object3D>();
    mesh->vertices.resize(2);
    mesh->vertices[1].y = 5;
    mesh->y = 2;
    ASSERT_TRUE(AddNewObject(Scene(), true, std::move(mesh)));
    EditorState& editor = CurrentEditor(program);
    editor.camera.cameraTarget = {0, 2, 0};

    RunCommand(569);
    EXPECT_EQ(editor.viewOptions.heightCutValue, 2);
    RunCommand(570);
    EXPECT_EQ(editor.viewOptions.heightCutValue, 7);
    EXPECT_TRUE(editor.viewOptions.heightCutAdded);
    RunCommand(587);
    EXPECT_NEAR(Scene().orbitAngles.distance, 8.66, 0.01);
    Scene().orbitAngles.distance = 1;
    RunCommand(615);
    EXPECT_NEAR(Scene().orbitAngles.distance, 8.66, 0.01);
    editor.camera.cameraTarget = {5, 7, 5}; // a corner
    RunCommand(615);
    EXPECT_NEAR(Scene().orbitAngles.distance, 8.66, 0.01);
    EXPECT_NEAR(editor.camera.cameraFocusOffset.x, -5, 0.01); // back to the middle
}

// As in many imported models.
TEST_F(ViewingCommands, ShowObjectsFarFromTheirOrigin) {
    StartEmpty();
    auto mesh = std::make_unique<Object3D>();
    mesh->vertices.resize(2);
    SetPosition(mesh->vertices[0], {100, 0, 0});
    SetPosition(mesh->vertices[1], {102, 0, 0});
    ASSERT_TRUE(AddNewObject(Scene(), true, std::move(mesh)));
    EditorCamera& camera = CurrentEditor(program).camera;
    for (const int fit : {587, 615}) {
        camera.cameraTarget = camera.cameraFocusOffset = {};
        RunCommand(fit);
        EXPECT_NEAR(camera.cameraFocusOffset.x, 101, 0.01);
        EXPECT_NEAR(Scene().orbitAngles.distance, 1.732, 0.01);
    }
}

TEST_F(ViewingCommands, CopiesOfSmallObjectsAreInView) {
    for (const float size : {0.02f, 4.0f}) {
        StartEmpty();
        auto mesh = std::make_unique<Object3D>();
        CreateBoxMesh(*mesh, size, size, size);
        ASSERT_TRUE(AddNewObject(Scene(), false, std::move(mesh)));
        UpdateScene(Scene());
        Scene().orbitAngles.distance = 2 * size;
        RunCommand(CommandId::Duplicate);
        ASSERT_EQ(WorldObjectCount(Scene()), 2);
        EXPECT_FLOAT_EQ(Scene().worldObjects[1]->y, std::min(size, 1.0f));
    }
}

TEST_F(ViewingCommands, FitTheObjectIntoAFlatView) {
    program.layout.viewportHeight = program.layout.viewTop + 100;
    MakeCurrent(Scene(), Sample::ball);
    for (const int fit : {587, 615}) {
        RunCommand(fit);
        const float radius = BallAroundShown(Scene(), Sample::ball).radius;
        const float slope = 50 / program.device.projectionDistance; // of the view's upper edge
        EXPECT_GE(Scene().orbitAngles.distance * std::sin(std::atan(slope)), 0.999f * radius);
    }
}

TEST_F(ViewingCommands, ShotsAreTakenAlongTheAxes) {
    constexpr int shotAlongAxes = 16034;
    ShutdownDevice(program.device); // it has no targets
    ASSERT_TRUE(CreateGameDevice(program.device, 320, 240));
    EnsureBuiltInTextures(program.device);
    UpdateScene(Scene());
    MakeCurrent(Scene(), Sample::ball);
    const auto isTaken = [this](const char* direction) {
        const std::string name = "shot(" + std::string(direction) + ").png";
        return FileExists(JoinPath(program.folders.captures, name));
    };
    for (const bool fromBothSides : {false, true}) {
        RunCommand(shotAlongAxes, {.shift = fromBothSides});
        for (const char* direction : {"255_0_0", "0_255_0", "0_0_255"}) {
            EXPECT_TRUE(isTaken(direction)) << direction;
        }
        for (const char* direction : {"-255_0_0", "0_-255_0", "0_0_-255"}) {
            EXPECT_EQ(isTaken(direction), fromBothSides) << direction;
        }
    }
    EXPECT_EQ(TakeMessages(), "");
}

TEST_F(ViewingCommands, TracedPicturesGoWhereTheLastOneWent) {
    constexpr int tracedPicture = 565;
    MakeCurrent(Scene(), Sample::ball);
    const std::string album = JoinPath(folder.Path(), "album");
    ASSERT_TRUE(MakeFolder(album));
    for (const std::string& typed : {JoinPath(album, "1.png"), std::string("2.png")}) {
        RunCommand(tracedPicture);
        ASSERT_TRUE(AnswerFileQuestion({typed}));
        WaitForLongEdit(program);
    }
    EXPECT_TRUE(FileExists(JoinPath(album, "1.png")));
    EXPECT_TRUE(FileExists(JoinPath(album, "2.png")));
}

TEST_F(HelpCommands, SettingsHoldOnlyAfterOk) {
    for (const bool accepts : {false, true}) {
        SCOPED_TRACE(accepts ? "Ok" : "Forget");
        RunCommand(296);
        const std::shared_ptr<Dialog> dialog = TopDialog();
        dialog->Enter(dialog->IdOf("To parametrize temporary backups frequency."), "3");
        dialog->Drag(dialog->IdOf("pixels:"), 3);
        dialog->Press(dialog->IdOf("Lightmap  Shadows"));
        dialog->Press(accepts ? 1 : 2);
        EXPECT_EQ(program.settings.backupsFrequency, accepts ? 8 : 32);
        EXPECT_EQ(Scene().lightmapSize, accepts ? 64 : 16);
        EXPECT_EQ(Scene().shadowsInLightmaps, accepts);
        EXPECT_EQ(FileExists(SettingsFilePath(program)), accepts);
    }
    RunCommand(CommandId::Undo);
    EXPECT_EQ(Scene().lightmapSize, 16);
}

TEST_F(HelpCommands, TheTutorialsShipWithTheProgram) {
    EXPECT_TRUE(FileExists(ResolvePath("../docs/tutorials/index.html", program.folders.program)));
}

TEST_F(CommandTest, PokeTakesOnlyBonesThatExist) {
    MakeCurrent(Scene(), Sample::figure);
    for (const char* bone : {"2", "3"}) {
        PokeIndicesDialog(program, 284);
        TopDialog()->Enter(TopDialog()->IdOf("Indice:"), bone);
        EXPECT_EQ(LeaveDialogs(LeaveBy::Ok), "");
        EXPECT_EQ(Mesh(Sample::figure).vertices[0].bones[0], 2);
    }
    EXPECT_EQ(TakeMessages(), badParametersMessage);
}
