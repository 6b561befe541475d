// Objects that the mouse makes: copies on surfaces, and lines that become meshes.

#include "editor/state/impostor_modes.h"
#include "editor/tools/artist_mesh_tool.h"
#include "editor/tools/placing_tools.h"
#include "editor/tools/tests/view_fixture.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/shaping/surface_placing.h"

namespace {

class DrawnObjectsTest : public MouseTest {};

} // namespace

TEST_F(DrawnObjectsTest, SillyImpostorsStandOnTheSurface) {
    Workbench& bench = *CurrentSession(program).workbench;
    bench.banks->replicateObject = std::make_unique<Object3D>();
    CreateBoxMesh(*bench.banks->replicateObject, 0.2f, 1, 0.2f);
    EditorModes& modes = CurrentEditor(program).modes;
    modes.poseAddedMode = true;
    modes.placingMode = static_cast<int>(ImpostorMode::SillyImpostors);
    const int count = AddedObjectCount(Scene());
    const Vec3 eye = CurrentEditor(program).camera.cameraEye;
    const float side = eye.z > 0 ? 1.f : -1.f; // of the left box, which looks to the eye
    Click({0, 0, side});
    DrawPlacingPreviews(program);
    ASSERT_EQ(AddedObjectCount(Scene()), count + 1);
    const Object3D& copy = *Scene().addedObjects.back();
    EXPECT_NEAR(copy.z, 1.5f * side, 0.01);
    EXPECT_EQ(CurrentObject(Scene()), left);

    Hold({Key::PageUp, Key::Right});
    DrawPlacingPreviews(program);
    const SurfacePlacing& placing = bench.shares.Get<SurfacePlacing>();
    EXPECT_GT(placing.toolScale, 1);
    EXPECT_GT(placing.toolAngleY, 0);
}

// Near an edge it leans over it, and with Ctrl it folds down behind it.
TEST_F(DrawnObjectsTest, SillyImpostorsMindTheRim) {
    Workbench& bench = *CurrentSession(program).workbench;
    bench.banks->replicateObject = std::make_unique<Object3D>();
    CreateBoxMesh(*bench.banks->replicateObject, 0.4f, 0.4f, 0.4f);
    EditorModes& modes = CurrentEditor(program).modes;
    modes.poseAddedMode = true;
    modes.placingMode = static_cast<int>(ImpostorMode::SillyImpostors);
    const float side = CurrentEditor(program).camera.cameraEye.z > 0 ? 1.f : -1.f;
    const Vec3 place = {0.9f, 0.05f, side};

    Click(place);
    const float straight = Scene().addedObjects.back()->x;
    EXPECT_NEAR(straight, place.x, 0.05);
    program.shares.Get<ImpostorModes>().spouzeFormMode = true;
    Hold({'W'});
    Click(place);
    EXPECT_GT(Scene().addedObjects.back()->x, straight + 0.02f);

    Keys(program).keyStates['W'] = 0;
    Hold({Key::Ctrl});
    const int count = AddedObjectCount(Scene());
    Click(place);
    EXPECT_EQ(AddedObjectCount(Scene()), count + 1) << TakeMessages();
    Hold({'D'});
    Click(place);
    EXPECT_GT(AddedObjectCount(Scene()), count + 2) << TakeMessages();
}

TEST_F(DrawnObjectsTest, ArtistMesh) {
    Resize(900, 700);
    Frame();
    EditorModes& modes = CurrentEditor(program).modes;
    const int count = WorldObjectCount(Scene());
    Scene().editTargetAdded = true;
    ArmArtistMesh(program);
    EXPECT_EQ(modes.artistMeshMode, 0) << "the line would be lost";
    EXPECT_NE(TakeMessages(), "");
    Scene().editTargetAdded = false;
    ArmArtistMesh(program);
    program.input.mouseX = program.input.mouseY = 200;
    Button(leftButton, true);
    for (const auto& [x, y] :
         {std::pair{300, 180}, {420, 240}, {400, 380}, {260, 400}, {215, 400}}) {
        program.input.mouseX = x;
        program.input.mouseY = y;
        Frame();
    }
    EXPECT_EQ(WorldObjectCount(Scene()), count);
    Button(leftButton, false);
    Frame();
    EXPECT_EQ(modes.artistMeshMode, 0);
    ASSERT_EQ(WorldObjectCount(Scene()), count + 1) << TakeMessages();
    EXPECT_EQ(Scene().worldObjects.back()->name, "PLATE");
    constexpr int points = 6; // with the end, though it is near
    EXPECT_EQ(VertexCount(*Scene().worldObjects.back()), 2 * (2 * points - 1) + 2);
    EXPECT_EQ(UndoStepIds(program).size(), 1U);
}
