#include "engine/edit/textures/impostor_stamp.h"

#include "engine/edit/core/tests/edit_fixture.h"
#include "engine/edit/textures/slot_edits.h"
#include "engine/edit/textures/texture_projection.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/transforms.h"
#include "engine/mesh/vertex_keys.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_textures.h"
#include "engine/shapes/primitives.h"

namespace {

class ImpostorStampTest : public EditTest {
protected:
    static constexpr int green = 5, grey = 6;

    void PutPlainTexture(int slot, std::array<uint8_t, 4> colour, int side = 64) {
        ImageBuffer picture;
        ASSERT_TRUE(CreateImage(picture, side, side));
        for (size_t i = 0; i < picture.pixels.size(); i++) {
            picture.pixels[i] = colour[i % 4];
        }
        ASSERT_TRUE(PutPicture(scene, {slot}, picture));
    }
    // The share of the texture that is green.
    float GreenShare(int slot) {
        const ImageBuffer picture = PictureOf(scene, {slot});
        int count = 0;
        for (size_t i = 0; i < picture.pixels.size(); i += 4) {
            count += picture.pixels[i + 1] > 200 && picture.pixels[i] < 50 ? 1 : 0;
        }
        return static_cast<float>(4 * count) / static_cast<float>(picture.pixels.size());
    }
};

} // namespace

// A block of half the size is pressed into the middle of a plate from above.
TEST_F(ImpostorStampTest, PaintsAndRaisesWhatItCovers) {
    PutPlainTexture(green, {0, 255, 0, 255});
    Object3D block;
    CreateBoxMesh(block, 2, 1, 2);
    SetAllFaceTextures(block, green);
    const ImpostorStamp stamp = RenderImpostorImage(scene, block, 64, 64);
    EXPECT_NEAR(stamp.impostorHeight, 1, 0.01f);
    EXPECT_NEAR(RasterCellDepth(stamp.raster, 32, 32), 1, 0.01f);

    for (const bool isAdded : {false, true}) {
        PutPlainTexture(grey, {100, 100, 100, 255}, 256);
        auto plate = std::make_unique<Object3D>();
        CreateGridMesh(*plate, 4, 4, 8);
        SetAllFaceTextures(*plate, grey);
        plate->status = 1;
        // World objects are stored with their normals inwards.
        if ((plate->faces[0].normal.y < 0) != isAdded) {
            InvertFaceOrientationAndNormals(*plate);
        }
        plate->x = 7;
        plate->keys = {{.name = "rest"}};
        for (const ObjectVertex& vertex : plate->vertices) {
            plate->keys[0].vertices.push_back({Position(vertex), vertex.normal});
        }
        const std::optional<ObjectRef> object = AddNewObject(scene, isAdded, std::move(plate));
        ASSERT_TRUE(object);
        StampOptions options;
        Mat4Translate(options.placement, 7, -3, 0);
        EXPECT_TRUE(IsDone(ApplyImpostorStamp(edit, stamp, options)));
        EXPECT_NEAR(GreenShare(grey), 0.25f, 0.03f);
        float highest = 0, lowest = 0;
        for (const ObjectVertex& vertex : ObjectOf(scene, *object).vertices) {
            highest = std::min(highest, vertex.y);
            lowest = std::max(lowest, vertex.y);
        }
        EXPECT_NEAR(highest, -1, 0.01f);
        EXPECT_EQ(lowest, 0);
        EXPECT_EQ(FindShownKey(ObjectOf(scene, *object)), 0);
    }
}

// New objects have a small white texture in common.
TEST_F(ImpostorStampTest, LeavesWhatOthersShow) {
    PutPlainTexture(green, {0, 255, 0, 255});
    PutPlainTexture(grey, {100, 100, 100, 255});
    Object3D block;
    CreateBoxMesh(block, 2, 1, 2);
    SetAllFaceTextures(block, green);
    auto plate = std::make_unique<Object3D>();
    CreateGridMesh(*plate, 4, 4, 8);
    SetAllFaceTextures(*plate, grey);
    if (plate->faces[0].normal.y > 0) { // it is seen from above
        InvertFaceOrientationAndNormals(*plate);
    }
    const int faces = FaceCount(*plate);
    const std::optional<ObjectRef> object = AddNewObject(scene, true, std::move(plate));
    ASSERT_TRUE(object);
    StampOptions options;
    options.relief = false;
    Mat4Translate(options.placement, 0, -3, 0);
    ASSERT_TRUE(
        IsDone(ApplyImpostorStamp(edit, RenderImpostorImage(scene, block, 64, 64), options)));
    EXPECT_EQ(GreenShare(grey), 0);
    EXPECT_GT(GreenShare(ObjectOf(scene, *object).faces[0].nt), 0);
    EXPECT_EQ(FaceCount(ObjectOf(scene, *object)), faces) << "they may be raised later";
}

// Otherwise the old colour shows along the edges of the faces.
TEST_F(ImpostorStampTest, PaintsBesideTheChartsToo) {
    PutPlainTexture(green, {0, 255, 0, 255});
    PutPlainTexture(grey, {100, 100, 100, 70});
    Object3D source, target;
    CreateGridMesh(source, 8, 8, 1);
    SetAllFaceTextures(source, green);
    CreateGridMesh(target, 4, 4, 1);
    SetAllFaceTextures(target, grey);
    for (ObjectVertex& vertex : target.vertices) {
        vertex.u = vertex.x > 0 ? 0.75f : 0.25f;
        vertex.v = vertex.z > 0 ? 0.75f : 0.25f;
    }
    for (Object3D* object : {&source, &target}) {
        TransformObjectVertices(*object);
    }
    EXPECT_TRUE(ProjectPictures(scene, target, source, {{green, PictureOf(scene, {green})}}, -1));
    EXPECT_EQ(GreenShare(grey), 40 * 40 / (64 * 64.0f)); // 32 and 4 on each side
    EXPECT_EQ(PictureOf(scene, {grey}).pixels[4 * (64 * 14 + 14) + 3], 70);
}

// On an atlas the chart of another object lies two texels beside that of the target.
TEST_F(ImpostorStampTest, LeavesOtherObjectsOfTheTextureAlone) {
    PutPlainTexture(green, {0, 255, 0, 255});
    PutPlainTexture(grey, {100, 100, 100, 255});
    auto neighbour = std::make_unique<Object3D>();
    Object3D source, target;
    CreateGridMesh(source, 8, 8, 1);
    SetAllFaceTextures(source, green);
    for (Object3D* object : {&target, neighbour.get()}) {
        CreateGridMesh(*object, 4, 4, 1);
        SetAllFaceTextures(*object, grey);
        for (ObjectVertex& vertex : object->vertices) {
            const float first = object == &target ? 0 : 34;
            vertex.u = (first + (vertex.x > 0 ? 30 : 0)) / 64;
            vertex.v = vertex.z > 0 ? 1 : 0;
        }
    }
    for (Object3D* object : {&source, &target}) {
        TransformObjectVertices(*object);
    }
    AddWorldObject(scene, std::move(neighbour));
    EXPECT_TRUE(ProjectPictures(scene, target, source, {{green, PictureOf(scene, {green})}}, -1));
    const ImageBuffer picture = PictureOf(scene, {grey});
    const auto red = [&](int x) { return int{picture.pixels[4 * (64 * 32 + x)]}; };
    EXPECT_EQ(red(29), 0);
    EXPECT_EQ(red(30), 0);
    EXPECT_EQ(red(34), 100);
}

// All quarters of the target show the whole texture, as merged copies do. The last one has it,
// unless nothing lies before it. Of two large faces the last one shows only half of that quarter.
TEST_F(ImpostorStampTest, TheLastPlacePaintsSharedTexels) {
    constexpr int red = 7;
    PutPlainTexture(green, {0, 255, 0, 255});
    PutPlainTexture(red, {255, 0, 0, 255});
    PutPlainTexture(grey, {100, 100, 100, 255});
    Object3D source;
    CreateGridMesh(source, 4, 4, 2);
    for (ObjectFace& face : source.faces) {
        const Vec3 middle = Position(source.vertices[face.n0]) +
                            Position(source.vertices[face.n1]) + Position(source.vertices[face.n2]);
        face.nt = middle.x > 0 && middle.z > 0 ? green : red;
    }
    TransformObjectVertices(source);
    const ImageBuffer greenPicture = PictureOf(scene, {green}),
                      redPicture = PictureOf(scene, {red});
    for (const auto& [cells, share] : {std::pair{32, 1.0f}, {1, 0.5f}}) {
        SCOPED_TRACE(cells);
        Object3D target;
        CreateGridMesh(target, 4, 4, cells);
        SetAllFaceTextures(target, grey);
        for (ObjectVertex& vertex : target.vertices) {
            vertex.u = vertex.x / 2;
            vertex.v = vertex.z / 2;
        }
        TransformObjectVertices(target);
        EXPECT_TRUE(ProjectPictures(scene, target, source, {{red, redPicture}}, -1));
        EXPECT_EQ(PictureOf(scene, {grey}).pixels, redPicture.pixels);
        EXPECT_TRUE(
            ProjectPictures(scene, target, source, {{green, greenPicture}, {red, redPicture}}, -1));
        EXPECT_NEAR(GreenShare(grey), share, 0.01f);
    }
}
