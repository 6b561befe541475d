#include "engine/scene/scene_picking.h"

#include <gtest/gtest.h>

#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"
#include "engine/render/render_device.h"
#include "engine/scene/scene_record.h"
#include "engine/shapes/primitives.h"

namespace {

// Looks along +z from the origin; the middle of the view is at 50, 50.
struct ScenePicking : ::testing::Test {
    ScenePicking() {
        scene.device = &device;
        scene.viewportWidth = scene.viewportHeight = 100;
        BuildPerspective(device.projectionMatrix, 1, 1, 0.1f, 1000);
    }

    RenderDevice device;
    SceneRecord scene;
};

} // namespace

TEST_F(ScenePicking, NearestPoint) {
    Object3D box;
    CreateBoxMesh(box, 2, 2, 2);
    box.z = 10;
    TransformObjectVertices(box);
    for (const bool isTurned : {false, true}) { // faces in another order
        const std::optional<Vec3> point = PickObjectPoint(scene, box, 50, 50, {});
        ASSERT_TRUE(point.has_value());
        EXPECT_NEAR(point->z, 9, 1e-3f) << isTurned;
        std::ranges::reverse(box.faces);
        box.changed = true;
    }
    EXPECT_FALSE(PickObjectPoint(scene, box, 5, 50, {}).has_value());
    EXPECT_TRUE(IsBoxUnderCursor(scene, {0, 0, 5}, 1, 1, 1, 50, 50, {}));
    EXPECT_FALSE(IsBoxUnderCursor(scene, {0, 1, 5}, 1, 1, 1, 50, 50, {}));
}

TEST_F(ScenePicking, Bones) {
    Skeleton skeleton;
    skeleton.root = 0;
    InitBone(skeleton, -1, 0).pivot = {3, 0, 0};
    InitBone(skeleton, 0, 1).pivot = {0, 0, 0};
    AddChildBone(skeleton.bones[0], 1);
    Mat4 matrix;
    matrix[14] = 10;
    EXPECT_EQ(PickBoneMarker(scene, skeleton, matrix, 50, 50, {}, 1), 1);
    EXPECT_EQ(PickBoneMarker(scene, skeleton, matrix, 50, 5, {}, 1), -1);
}
