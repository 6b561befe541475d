#include "editor/tools/alpha_lasso.h"

#include "editor/tools/tests/view_fixture.h"
#include "engine/edit/textures/texture_projection.h"
#include "engine/mesh/transforms.h"

class AlphaLassoTest : public MouseTest {
protected:
    static constexpr int side = 64;

    void SetUp() override {
        MouseTest::SetUp();
        for (const int slot : {3, 4}) {
            ImageBuffer picture;
            ASSERT_TRUE(CreateImage(picture, side, side));
            std::ranges::fill(picture.pixels, slot == 3 ? uint8_t{255} : uint8_t{50});
            ASSERT_TRUE(TextureImageSet(Scene(), slot, picture, {}));
        }
        SetAllFaceTextures(Mesh(left), 3);
        SetAllFaceTextures(Mesh(right), 4);
        Mesh(left).changed = Mesh(right).changed = true;
        Frame();
        ResetUndoHistory(program);
    }
    int Count(int channel, int value) {
        const std::vector<uint8_t>& pixels = Scene().textureSlots[3].picture.Held()->pixels;
        int count = 0;
        for (size_t i = channel; i < pixels.size(); i += 4) {
            count += pixels[i] == value ? 1 : 0;
        }
        return count;
    }
};

TEST_F(AlphaLassoTest, WhatIsSeenInTheLassoBecomesTransparent) {
    CurrentEditor(program).viewOptions.drawCullFaces = true; // the far side stays as it is
    ToggleAlphaLasso(program);
    Hold({Key::Shift});
    PointAt({-0.5f, -0.5f, 1});
    Button(leftButton, true);
    for (const Vec3& corner : {Vec3{0.5f, -0.5f, 1}, {0.5f, 0.5f, 1}, {-0.5f, 0.5f, 1}}) {
        for (int i = 0; i < 4; i++) {
            PointAt(corner);
            Frame();
        }
    }
    Button(leftButton, false);
    EXPECT_NEAR(Count(3, 0), side * side / 4, side * 6);
    EXPECT_TRUE(UndoLastStep(program));
    EXPECT_EQ(Count(3, 0), 0);
}

// Else the edges of erased charts would stay as thin lines.
TEST_F(AlphaLassoTest, ErasesBesideTheChartToo) {
    for (ObjectVertex& vertex : Mesh(left).vertices) {
        vertex.u = vertex.u > 0.5f ? 0.75f : 0.25f;
        vertex.v = vertex.v > 0.5f ? 0.75f : 0.25f;
    }
    Mesh(left).changed = true;
    Frame();
    ToggleAlphaLasso(program);
    Hold({Key::Shift});
    PointAt({-2, -2, 1});
    Button(leftButton, true);
    for (const Vec3& corner : {Vec3{2, -2, 1}, {2, 2, 1}, {-2, 2, 1}}) {
        PointAt(corner);
        Frame();
    }
    Button(leftButton, false);
    EXPECT_EQ(Count(3, 0), 40 * 40); // 32 and 4 on each side
}

// A box beside the other takes the picture of the side that faces it, and on its near side alone.
TEST_F(AlphaLassoTest, TexturesAreProjectedOntoTheNearSide) {
    Object3D &target = Mesh(left), &source = Mesh(right);
    for (int i = 0; i < FaceCount(target); i++) { // only the near side shows the texture
        target.faces[i].nt = target.faces[i].normal.x < -0.5f ? 3 : 5;
    }
    source.x = -3;
    TransformObjectVertices(target);
    TransformObjectVertices(source);
    const std::map<int, ImageBuffer> pictures = {{4, *Scene().textureSlots[4].picture.Held()}};
    EXPECT_TRUE(ProjectPictures(Scene(), target, source, pictures, -1));
    EXPECT_EQ(Count(0, 50), side * side);
    source.x = 3; // now it stands behind the object
    TransformObjectVertices(source);
    EXPECT_FALSE(ProjectPictures(Scene(), target, source, pictures, -1));
}
