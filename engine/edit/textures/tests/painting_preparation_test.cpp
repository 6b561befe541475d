#include "engine/edit/textures/painting_preparation.h"

#include <algorithm>

#include "engine/edit/core/tests/edit_fixture.h"
#include "engine/mesh/face_tags.h"
#include "engine/scene/scene_textures.h"

// Every face gets a place of its own on the texture, but stays a part of the smooth whole.
TEST_F(EditTest, SmoothObjectsStaySmoothUnderPaint) {
    MakeCurrent(scene, Sample::ball);
    for (ObjectVertex& vertex : Mesh(Sample::ball).vertices) {
        vertex.normal = Position(vertex);
        Vec3Normalize(vertex.normal);
    }
    const int before = VertexCount(Mesh(Sample::ball));
    ASSERT_EQ(PrepareObjectForPainting(edit, {.mapping = true, .newTexture = true}).kind,
              OutcomeKind::Done);
    EXPECT_GT(VertexCount(Mesh(Sample::ball)), before);
    EXPECT_TRUE(IsReadyForPainting(scene, Mesh(Sample::ball)));
    for (const ObjectVertex& vertex : Mesh(Sample::ball).vertices) {
        EXPECT_NEAR(Vec3Dot(vertex.normal, Position(vertex)), Vec3Length(Position(vertex)), 1e-4f);
    }
}

// As after opening a project, which has forgotten where its white texture came from.
TEST_F(EditTest, TheWhiteTextureOfAnEmptySceneIsNotForPainting) {
    ImageBuffer picture;
    ASSERT_TRUE(CreateImage(picture, 128, 128));
    std::ranges::fill(picture.pixels, uint8_t{255});
    SetAllFaceTextures(Mesh(Sample::ball), 5);
    ASSERT_TRUE(TextureImageSet(scene, 5, picture, {}));
    EXPECT_FALSE(IsReadyForPainting(scene, Mesh(Sample::ball)));
    picture.pixels[400] = 0;
    ASSERT_TRUE(TextureImageSet(scene, 5, picture, {}));
    EXPECT_TRUE(IsReadyForPainting(scene, Mesh(Sample::ball)));
}
