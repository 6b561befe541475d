#include "editor/tools/gizmo.h"

#include "editor/tools/tests/view_fixture.h"
#include "editor/viewport/view_handles.h"
#include "engine/mesh/tests/mesh_fixtures.h"

namespace {

class GizmoTest : public MouseTest {
protected:
    // Holds the key, and drags from the point in so many equal moves.
    void DragHandle(int key, const Vec3& point, Vec2 way, int moves) {
        Hold({key});
        PointAt(point);
        Button(leftButton, true);
        for (int i = 0; i < moves; i++) {
            program.input.mouseX += static_cast<int>(way.x) / moves;
            program.input.mouseY += static_cast<int>(way.y) / moves;
            Frame();
        }
        Button(leftButton, false);
        Keys(program).keyStates[key] = 0;
        Frame();
    }
    // On the screen, of the x axis.
    float Rightwards() { return FindScreenPoint(program.device, {1, 0, 0}, {}).x > 160 ? 1 : -1; }
    float Reach(float ObjectVertex::*coordinate) {
        return std::ranges::max(Mesh(left).vertices, {}, coordinate).*coordinate;
    }
};

} // namespace

TEST_F(GizmoTest, ASlowDragMovesAsFarAsAQuickOne) {
    for (const int moves : {1, 20}) {
        DragHandle('T', {1, 0, 0}, {20 * Rightwards(), 0}, moves);
        EXPECT_NEAR(Mesh(left).x, 0.6f, 1e-4f);
        EXPECT_EQ(UndoStepIds(program), std::vector<int>{CommandId::QuickTransformStep});
        ASSERT_TRUE(UndoLastStep(program));
        Frame();
    }
    DragHandle('T', {1, 1, 0}, {20, 0}, 1);
    EXPECT_TRUE(UndoStepIds(program).empty()) << "beside the handles";
}

// The camera goes along, too.
TEST_F(GizmoTest, TheCornersOfTheBoxGoAlongWithADrag) {
    const int before = MiddleOfYellow();
    Hold({'T'});
    PointAt({1, 0, 0});
    Button(leftButton, true);
    program.input.mouseX += static_cast<int>(20 * Rightwards());
    Frame();
    Frame();
    EXPECT_NEAR(Mesh(left).x, 0.6f, 1e-4f);
    EXPECT_NEAR(MiddleOfYellow(), before, 2);
}

TEST_F(GizmoTest, EachDragOfVerticesIsAStep) {
    Scene().vertexSelectMode = true;
    for (ObjectVertex& vertex : Mesh(left).vertices) {
        vertex.keyFlag = 1;
    }
    const float start = Mesh(left).vertices[0].x;
    DragHandle('T', {1, 0, 0}, {20 * Rightwards(), 0}, 1);
    const float moved = Mesh(left).vertices[0].x;
    ASSERT_NE(moved, start);
    DragHandle('T', {1, 0, 0}, {20 * Rightwards(), 0}, 1);
    ASSERT_NE(Mesh(left).vertices[0].x, moved);
    ASSERT_TRUE(UndoLastStep(program));
    EXPECT_EQ(Mesh(left).vertices[0].x, moved);
}

// Most world objects are stored inside out.
TEST_F(GizmoTest, WithNAnUpwardDragPullsVerticesOutOfTheSurface) {
    for (const bool isInsideOut : {false, true}) {
        StartWithBoxes();
        Object3D& box = Mesh(left);
        if (isInsideOut) {
            box.status = solidStatus;
            TurnFacesRound(box);
        }
        Scene().vertexSelectMode = true;
        for (ObjectVertex& vertex : box.vertices) {
            vertex.keyFlag = 1;
        }
        Hold({'N'});
        DragHandle('T', {0, 1, 0}, {0, -20}, 2);
        ReleaseKeys(Keys(program));
        EXPECT_GT(Reach(&ObjectVertex::y), 1) << isInsideOut;
        EXPECT_TRUE(IsClosed(box));
    }
}

TEST_F(GizmoTest, ScalingNeverTurnsAnObjectInsideOut) {
    DragHandle('S', {0, 1, 0}, {0, 32}, 2);
    EXPECT_NEAR(Reach(&ObjectVertex::y), 2, 1e-4f);
    EXPECT_EQ(Reach(&ObjectVertex::x), 1);
    const float before = Mesh(left).vertices[0].x;
    Hold({Key::Space});
    DragHandle('S', {1, 1, 0}, {0, -200}, 1);
    EXPECT_NEAR(Mesh(left).vertices[0].x / before, 0.21f, 0.01f);
}

TEST_F(GizmoTest, ARingTurnsAboutItsAxis) {
    const Vec3 point = RotationHandlePoints({0, 0, -1}, Scene().orbitAngles.distance)[26];
    DragHandle('R', point, {40, 40}, 2);
    EXPECT_NEAR(Mesh(left).rz, 10, 1e-3f);
    EXPECT_EQ(Mesh(left).rx, 0);
}

// There, floats lie half a unit apart.
TEST_F(GizmoTest, HandlesKeepTheirShapeAtMapCoordinates) {
    for (const int key : {'T', 'R'}) {
        Hold({key});
        ImageBuffer near;
        for (const Vec2 place : {Vec2{4000, 0}, Vec2{457812, 5428340}}) { // neither shows the grid
            Mesh(left).x = place.x;
            Mesh(left).z = place.y;
            Mesh(left).changed = true;
            Frame();
            Frame();
            near = near.pixels.empty() ? picture : near;
        }
        int differing = 0;
        for (size_t i = 0; i < near.pixels.size(); i++) {
            differing += std::abs(near.pixels[i] - picture.pixels[i]) > 60;
        }
        EXPECT_LT(differing, 20) << static_cast<char>(key);
        Keys(program).keyStates[key] = 0;
    }
}
