#include "engine/edit/mapping/part_fitting.h"

#include "engine/edit/core/tests/edit_fixture.h"
#include "engine/edit/textures/slot_edits.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object_merge.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_textures.h"
#include "engine/shapes/primitives.h"

using PartFitting = EditTest;

// Two squares side by side in one plane show the same picture, half black and half white.
TEST_F(PartFitting, TheLaterPartComesATenthOfTheWay) {
    constexpr int slot = 3, side = 128;
    constexpr float apart = 0.5f;
    ImageBuffer halves;
    ASSERT_TRUE(CreateImage(halves, side, side));
    for (int i = 0; i < side * side; i++) {
        const uint8_t value = i % side < side / 2 ? 0 : 255;
        for (int channel = 0; channel < 4; channel++) {
            halves.pixels[4 * i + channel] = channel == 3 ? 255 : value;
        }
    }
    ASSERT_TRUE(TextureImageSet(scene, slot, halves, {}));
    auto squares = std::make_unique<Object3D>();
    for (const float x : {0.0f, apart}) {
        Object3D square;
        CreateQuadMesh(square, {-1, -1, 0}, {1, -1, 0}, {1, 1, 0}, {-1, 1, 0});
        for (ObjectVertex& vertex : square.vertices) {
            vertex.u = (vertex.x + 1) / 2;
            vertex.v = (vertex.y + 1) / 2;
            SetPosition(vertex, Position(vertex) + Vec3{x, 0, 10});
        }
        MergeObjectInto(*squares, &square);
    }
    SetAllFaceTextures(*squares, slot);
    ComputeVertexNormals(*squares);
    const std::unique_ptr<Object3D> before = DuplicateObject3D(*squares);
    const std::optional<ObjectRef> object = AddNewObject(scene, false, std::move(squares));
    ASSERT_TRUE(object);
    MakeCurrent(scene, *object);
    ASSERT_TRUE(IsDone(RunToEnd(edit, FitFaceGroupsByTextureEdges)));
    const Object3D& after = Mesh(*object);
    for (int i = 0; i < VertexCount(after); i++) {
        const bool isLater = 2 * i >= VertexCount(after);
        const Vec3 moved = Position(after.vertices[i]) - Position(before->vertices[i]);
        EXPECT_NEAR(moved.x, isLater ? -apart / 10 : 0, 0.01f);
        EXPECT_NEAR(moved.z, 0, 0.01f); // it is seen a little from the side
    }
}
