#include "editor/tools/sculpting_tool.h"

#include "editor/history/run_edit.h"
#include "editor/tools/tests/view_fixture.h"
#include "engine/edit/core/workbench.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/normals.h"
#include "engine/modeller/deforming/brush_sculpting.h"
#include "engine/shapes/spheres.h"

class SculptingToolTest : public MouseTest {
protected:
    void SetUp() override {
        MouseTest::SetUp();
        Resize(640, 480); // so that the object lies beside the picture of the brush
        auto ball = std::make_unique<Object3D>();
        CreateSphereMeshClosed(*ball, 1.5f, 48);
        ComputeVertexNormals(*ball);
        SetAllFaceTextures(*ball, whiteTexture);
        ReplaceMesh(Scene(), left, std::move(ball), ShapeIs::Other);
        MakeCurrent(Scene(), left);
        Frame();
        ResetUndoHistory(program);
        CurrentEditor(program).modes.brushingMode = true;
        program.shares.Get<SculptBrushState>().force = 0.05f;
    }
    float LongestRadius() { return ObjectRadius(Mesh(left)); }
};

TEST_F(SculptingToolTest, AStrokeIsOneStepAndCanBeUndone) {
    const std::vector<uint8_t> before = SavedBytes();
    const float radius = LongestRadius();
    Drag({0, 0, 0}, {0.3f, 0.2f, 0});
    EXPECT_GT(LongestRadius(), radius + 0.05f);
    Drag({0, 0.3f, 0}, {0.3f, 0.2f, 0});
    EXPECT_EQ(UndoStepIds(program), (std::vector<int>{CommandId::BrushStep, CommandId::BrushStep}));
    EXPECT_EQ(Scene().orbitAngles.yaw, 0);
    ASSERT_TRUE(UndoLastStep(program));
    ASSERT_TRUE(UndoLastStep(program));
    EXPECT_TRUE(SavedBytes() == before);
}

// A stroke that ended beside the object left the next one without a step of its own.
TEST_F(SculptingToolTest, AStrokeEndsBesideTheObjectToo) {
    Drag({0, 0, 0}, {0, 5, 0});
    Drag({0, 0, 0}, {0, 0.1f, 0});
    EXPECT_EQ(UndoStepIds(program).size(), 2u);
}

// The size counts in parts of the object's own: after a stroke it followed that of the next one.
TEST_F(SculptingToolTest, OtherObjectsLeaveTheBrushItsSize) {
    Drag({0, 0, 0}, {0, 5, 0});
    const float size = program.shares.Get<SculptBrushState>().size;
    EXPECT_LT(size, 0.4f); // the object has grown
    MakeCurrent(Scene(), right);
    PointAt(PlaceOf(Mesh(right)).position);
    Frame();
    EXPECT_EQ(program.shares.Get<SculptBrushState>().size, size);
}

TEST_F(SculptingToolTest, InTheMiddleOfALargeFaceItSaysWhyNothingMoves) {
    auto box = std::make_unique<Object3D>();
    CreateBoxMesh(*box, 2, 2, 2);
    ReplaceMesh(Scene(), left, std::move(box), ShapeIs::Other);
    Click({0, 0, 0});
    EXPECT_TRUE(UndoStepIds(program).empty());
    EXPECT_NE(program.statusTip.statusTipText, "");
}

TEST_F(SculptingToolTest, ACommandEndsAStrokeUntilTheNextPress) {
    constexpr int moveStep = 1;
    const std::vector<uint8_t> before = SavedBytes();
    const std::vector<int> steps = {moveStep, CommandId::BrushStep};
    PointAt({0, 0, 0});
    Button(leftButton, true);
    RunEdit(program, moveStep, [](Edit& edit) {
        ObjectOf(edit.scene, right).x += 1;
        return Done();
    });
    Frame();
    Button(leftButton, false);
    EXPECT_EQ(UndoStepIds(program), steps);
    Drag({0, 0, 0}, {0, 0.1f, 0});
    EXPECT_EQ(UndoStepIds(program).size(), steps.size() + 1);
    while (UndoLastStep(program)) {
    }
    EXPECT_TRUE(SavedBytes() == before);
}

TEST_F(SculptingToolTest, KeysSetTheBrush) {
    SculptBrushState& brush = program.shares.Get<SculptBrushState>();
    Hold({Key::PadAdd});
    for (int i = 0; i < 10; i++) {
        Frame();
    }
    EXPECT_NEAR(brush.size, 0.5f, 0.001f);
    ReleaseKeys(Keys(program));
    brush.force = 0;
    ApplyKeyEvent(Keys(program), {.key = '8', .down = true, .text = U"*"});
    for (int i = 0; i < 10; i++) {
        Frame();
    }
    EXPECT_NEAR(brush.force, 0.02f, 0.0001f);
    ApplyKeyEvent(Keys(program), {.key = '8'});
    Frame();
    EXPECT_NEAR(brush.force, 0.02f, 0.0001f);
    Hold({Key::Space, Key::LeftShift, Key::RightShift});
    Frame();
    EXPECT_EQ(brush.force, -0.2f);
}

// The surface under the brush grows towards the stamp's, and no farther.
TEST_F(SculptingToolTest, AStampPressesItsShape) {
    auto stamp = std::make_unique<Object3D>();
    CreateBoxMesh(*stamp, 1, 1, 1);
    SetAllFaceTextures(*stamp, whiteTexture);
    CurrentSession(program).workbench->banks->replicateObject = std::move(stamp);
    SculptBrushState& brush = program.shares.Get<SculptBrushState>();
    brush.useReplicate = true;
    const float radius = LongestRadius();
    Drag({0, 0, 0}, {0, 0, 0});
    EXPECT_FLOAT_EQ(LongestRadius(), radius); // it has no size yet
    brush.stampScale = {1, 1, 1};
    Drag({0, 0, 0}, {0, 0, 0});
    EXPECT_GT(LongestRadius(), radius + 0.01f);
    EXPECT_LT(LongestRadius(), radius + 1);
}
