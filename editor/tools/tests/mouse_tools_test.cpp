#include "editor/history/undo_history.h"
#include "editor/state/impostor_modes.h"
#include "editor/tools/group_tabs.h"
#include "editor/tools/object_clicks.h"
#include "editor/tools/object_lasso.h"
#include "editor/tools/tests/view_fixture.h"
#include "editor/viewport/picking.h"
#include "engine/edit/core/workbench.h"
#include "engine/mesh/normals.h"
#include "engine/shapes/spheres.h"

using MouseToolsTest = MouseTest;

TEST_F(MouseToolsTest, ClicksSelectInBothTables) {
    Click({-3, 0, 0});
    EXPECT_EQ(Scene().selectedObjectIndex, (std::array{1, 0}));
    EXPECT_TRUE(program.statusTip.statusTipText.starts_with(
        "(1) \"OBJ\" \nWORLD\nVERTS:24 FACES:12\nEMPTY"))
        << program.statusTip.statusTipText;
    Click({-3, -4, 0});
    Click({-3, 0, 0}); // a replay would take the same object as the second one, too
    EXPECT_EQ(CurrentObject(Scene()), right);
    Click({0, 0, 0});
    Click({3, 0, 0});
    EXPECT_EQ(CurrentObject(Scene()), crate);
    EXPECT_EQ(SecondObject(Scene()), std::nullopt);
    EXPECT_EQ(Journal(),
              (OperationJournal{"SELECTED 1", "SELECTED 0", "TOGGLE ADDED", "SELECTED 0"}));
    EXPECT_TRUE(UndoStepIds(program).empty());
}

// Models come in metres and in millimetres, with thousands of faces. The eye looks at them as "Fit
// Object" leaves it.
TEST_F(MouseToolsTest, WorkOnObjectsOfAnySize) {
    constexpr int slot = 3;
    ImageBuffer picture;
    ASSERT_TRUE(CreateImage(picture, 16, 16));
    ASSERT_TRUE(TextureImageSet(Scene(), slot, picture, {}));
    EditorModes& modes = CurrentEditor(program).modes;
    modes.currentTexture = slot;
    std::unique_ptr<Object3D>& replicate =
        CurrentSession(program).workbench->banks->replicateObject;
    replicate = std::make_unique<Object3D>();
    CreateBoxMesh(*replicate, 0.2f, 1, 0.2f);
    for (const float size : {0.01f, 1.0f, 500.0f, 2000.0f}) {
        SCOPED_TRACE(size);
        const auto start = [&] {
            Mesh(left).vertices.clear();
            Mesh(left).faces.clear();
            CreateSphereMesh(Mesh(left), size, 60);
            ComputeVertexNormals(Mesh(left));
            Mesh(left).changed = true;
            Scene().faceSelectMode = Scene().vertexSelectMode = modes.poseAddedMode = false;
            Scene().orbitAngles.distance = std::max(0.5f, 1.7320508f * size);
            ReleaseKeys(Keys(program));
            MakeCurrent(Scene(), left);
            Frame();
            ResetUndoHistory(program);
            program.input.seconds += 1;
        };
        start();
        PointAt({0, 0, 0});
        EXPECT_EQ(PickHoveredObject(Scene(), CursorRay(program), {}).object, left.index);

        start();
        Scene().faceSelectMode = true;
        Click({0, 0, 0});
        EXPECT_TRUE(std::ranges::any_of(Mesh(left).faces, &ObjectFace::mark));

        start();
        Scene().vertexSelectMode = true;
        Hold({Key::Ctrl, Key::LeftCtrl});
        Click({0, 0, 0});
        EXPECT_TRUE(std::ranges::any_of(Mesh(left).vertices, &ObjectVertex::keyFlag));

        for (const ImpostorMode mode : {ImpostorMode::SillyImpostors, ImpostorMode::SpongeTexture,
                                        ImpostorMode::FlatTexture, ImpostorMode::Inflate}) {
            SCOPED_TRACE(static_cast<int>(mode));
            start();
            modes.poseAddedMode = true;
            modes.placingMode = static_cast<int>(mode);
            Click({0, 0, 0});
            EXPECT_EQ(UndoStepIds(program).size(), 1u) << program.statusTip.statusTipText;
            EXPECT_TRUE(UndoLastStep(program));
        }
    }
}

// Regions of the view, group tabs and keys select without a line.
TEST_F(MouseToolsTest, WhatIsSelectedInSilenceIsWrittenBeforeTheNextEdit) {
    const auto edit = [&] {
        Journal().clear();
        RecordUndoStep(program, CommandId::MoveXPlus);
        CloseUndoStep(program);
        return Journal();
    };
    edit();
    ASSERT_TRUE(SelectObjectsInBox(program, {0, 0}, {320, 240}));
    Scene().multiSelectMode = true;
    EXPECT_EQ(edit(), (OperationJournal{"TOGGLE SELECTION", "WOS 0", "WOS 1"}));
    EXPECT_EQ(edit(), OperationJournal());
    Scene().groupSelections[2] = {crate.index, true};
    ShowGroup(Scene(), 2);
    EXPECT_EQ(edit(), (OperationJournal{"SELECTION GROUP 2", "TOGGLE SELECTION", "TOGGLE ADDED",
                                        "TOGGLE SELECTION", "SELECTED 0", "SELECTED 0"}));
    ShowGroup(Scene(), 0);
    Scene().multiSelectMode = false;
    MakeCurrent(Scene(), right);
    EXPECT_EQ(edit(), (OperationJournal{"SELECTION GROUP 0", "TOGGLE SELECTION", "TOGGLE ADDED",
                                        "SELECTED 0", "SELECTED 1"}));
}

TEST_F(MouseToolsTest, ADragOrbitsAndATrembleClicks) {
    PointAt({-3, 0, 0});
    Button(leftButton, true);
    program.input.mouseX += 10;
    Frame();
    Button(leftButton, false);
    EXPECT_EQ(Scene().orbitAngles.yaw, 40);
    Click({-3, 0, 0}); // too soon after the drag
    EXPECT_EQ(CurrentObject(Scene()), left);

    program.input.seconds += 1;
    Button(leftButton, true);
    program.input.mouseX += 2;
    Frame();
    Button(leftButton, false);
    EXPECT_EQ(CurrentObject(Scene()), right);
    EXPECT_EQ(Scene().orbitAngles.yaw, 40);
}

TEST_F(MouseToolsTest, APressOutsideTheViewDoesNothingInIt) {
    program.input.cursorRegion = CursorRegion::PanelColumn;
    Button(leftButton, true);
    program.input.cursorRegion = CursorRegion::Viewport;
    PointAt({-3, 0, 0});
    Frame();
    Button(leftButton, false);
    EXPECT_EQ(Scene().orbitAngles.yaw, 0);
    EXPECT_EQ(CurrentObject(Scene()), left);
}

TEST_F(MouseToolsTest, SlicingCanBeUndone) {
    Hold({Key::LeftCtrl, Key::Shift});
    Click({-3, 0, 1});
    EXPECT_NEAR(Mesh(left).x, -3, 0.11f);
    EXPECT_NEAR(Mesh(left).z, 1, 0.06f);
    EXPECT_EQ(CurrentObject(Scene()), left);
    ASSERT_TRUE(UndoLastStep(program));
    EXPECT_EQ(Mesh(left).x, 0);
}

TEST_F(MouseToolsTest, AToolsDragIsOneStep) {
    const MouseTool pusher = {[](const MousePass&) { return true; },
                              [](MousePass& pass) {
                                  ObjectOf(pass.scene, left).y += pass.mouse.buttonHeld ? 1 : 0;
                                  return PassGoes::NoFurther;
                              },
                              77};
    Button(leftButton, true, {&pusher, 1});
    Frame({&pusher, 1});
    Button(leftButton, false, {&pusher, 1});
    EXPECT_EQ(Mesh(left).y, 2);
    EXPECT_EQ(UndoStepIds(program), std::vector{77});
}

TEST_F(MouseToolsTest, LassoStartsAMultipleSelectionThatClicksChange) {
    Hold({Key::Space});
    PointAt({-4.5f, -1.5f, 1});
    Button(leftButton, true);
    PointAt({-1.4f, 1.5f, 1});
    Frame();
    Button(leftButton, false);
    Keys(program) = {};
    EXPECT_TRUE(Scene().multiSelectMode);
    EXPECT_EQ(MarkedObjects(Scene()), std::vector{right});
    EXPECT_EQ(Scene().orbitAngles.yaw, 0);

    Click({0, 0, 0});
    Click({0, -4, 0}); // nothing
    Click({3, 0, 0});  // the other table
    EXPECT_EQ(MarkedObjects(Scene()), (std::vector{left, right}));
}

TEST_F(MouseToolsTest, HoveringTellsOfMissingTextures) {
    Mesh(right).faces[0].nt = 300;
    PointAt({-3, 0, 0});
    Frame();
    CheckHoveredTextures(program);
    EXPECT_EQ(program.statusTip.statusTipText,
              "Error: This Object contains invalid texture indices.");
}
