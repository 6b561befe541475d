#include "engine/edit/meshes/face_selections.h"

#include <gtest/gtest.h>

#include "engine/edit/core/workbench.h"
#include "engine/edit/meshes/face_tagging.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object_merge.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/scene_textures.h"
#include "engine/shapes/primitives.h"

namespace {

std::vector<int> SelectedFaces(const Object3D& mesh) {
    std::vector<int> selected;
    for (int i = 0; i < FaceCount(mesh); i++) {
        if (mesh.faces[i].mark != 0) {
            selected.push_back(i);
        }
    }
    return selected;
}

class FaceSelections : public testing::Test {
protected:
    Object3D& Add(std::unique_ptr<Object3D> mesh, bool added) {
        return ObjectOf(scene, *AddNewObject(scene, added, std::move(mesh)));
    }

    SceneRecord scene;
    Workbench bench;
    Edit edit = {scene, bench};
};

} // namespace

// A box with a second skin that looks inward, as it is stored in either table.
TEST_F(FaceSelections, TellTheTwoSkinsOfABoxApart) {
    for (const bool added : {true, false}) {
        SCOPED_TRACE(added);
        auto box = std::make_unique<Object3D>();
        CreateBoxMeshShared(*box, 4, 4, 4);
        ComputeVertexNormals(*box);
        if (Vec3Dot(box->faces[0].normal, Position(box->vertices[box->faces[0].n0])) < 0) {
            InvertFaceOrientationAndNormals(*box);
        }
        const int sideFaces = FaceCount(*box);
        std::unique_ptr<Object3D> inner = DuplicateObject3D(*box);
        InvertFaceOrientationAndNormals(*inner);
        MergeObjectInto(*box, inner.get());
        box->status = exteriorStatus;
        if (!added) {
            InvertFaceOrientationAndNormals(*box);
        }
        Object3D& mesh = Add(std::move(box), added);

        ASSERT_TRUE(IsDone(RunToEnd(edit, SelectDiscriminateDoubles)));
        const std::vector<int> seen = SelectedFaces(mesh);
        ASSERT_EQ(seen.size(), sideFaces);
        EXPECT_EQ(seen.back(), sideFaces - 1); // the outer skin came first
        EXPECT_TRUE(scene.faceSelectMode);

        ASSERT_TRUE(IsDone(RunToEnd(edit, SelectGroupDoublons)));
        EXPECT_EQ(SelectedFaces(mesh).size(), sideFaces);
    }
}

TEST_F(FaceSelections, GoDeeperAlongAStrip) {
    constexpr int squares = 5;
    auto strip = std::make_unique<Object3D>();
    AllocateVerticesAndFaces(*strip, 2 * squares + 2, 2 * squares);
    for (int i = 0; i <= squares; i++) {
        SetPosition(strip->vertices[2 * i], {static_cast<float>(10 + i), 0, 0});
        SetPosition(strip->vertices[2 * i + 1], {static_cast<float>(10 + i), 0, 1});
    }
    for (int i = 0; i < squares; i++) {
        SetFaceIndices(strip->faces[2 * i], 2 * i, 2 * i + 1, 2 * i + 2);
        SetFaceIndices(strip->faces[2 * i + 1], 2 * i + 2, 2 * i + 1, 2 * i + 3);
    }
    ComputeVertexNormals(*strip);
    strip->faces[4].mark = strip->faces[5].mark = 1;
    const Object3D& mesh = Add(std::move(strip), true);
    EXPECT_FALSE(IsDone(SelectDeeperFollowing(edit)));
    scene.faceSelectMode = true;
    ASSERT_TRUE(IsDone(SelectDeeperFollowing(edit)));
    EXPECT_EQ(SelectedFaces(mesh), (std::vector{4, 5, 6, 7, 8, 9}));
}

// The second half of the texture is only just seen.
TEST_F(FaceSelections, FullyTransparentFaces) {
    constexpr int side = 64, cells = 4, limit = 16;
    ImageBuffer picture;
    ASSERT_TRUE(CreateImage(picture, side, side));
    for (int i = 0; i < side * side; i++) {
        picture.pixels[4 * i + 3] = i % side < side / 2 ? limit : limit + 1;
    }
    picture.hasAlpha = true;
    ASSERT_TRUE(TextureImageSet(scene, 0, picture, {}));
    auto grid = std::make_unique<Object3D>();
    CreateGridMesh(*grid, cells, cells, cells);
    SetAllFaceTextures(*grid, 0);
    Object3D& mesh = Add(std::move(grid), true);
    ASSERT_TRUE(IsDone(SetTagFullAlpha(edit)));
    for (const ObjectFace& face : mesh.faces) {
        const auto [a, b, c] = FaceCorners(mesh, face);
        EXPECT_EQ(face.mark != 0, a.x + b.x + c.x < 0);
    }
}
