#include "editor/tools/sculpt_object.h"

#include <gtest/gtest.h>

#include "engine/mesh/measures.h"
#include "engine/mesh/object_swap.h"
#include "engine/scene/tests/scene_fixture.h"

TEST(SculptObject, IsACopyInItsPlace) {
    SceneRecord scene;
    const int box = AddBox(scene, {10, 0, 0}, {2, 4, 6}, exterior);
    scene.worldObjects[box]->ry = 90;
    ASSERT_GT(SwapObjectOut(*scene.worldObjects[box]), 0u);
    SculptTool tool;
    ASSERT_TRUE(StartSculptObject(tool, scene, box));
    const ObjectBounds bounds = VertexBounds(*tool.sculptMesh);
    EXPECT_NEAR(bounds.min.x, 7, 1e-4f);
    EXPECT_NEAR(bounds.max.z, 1, 1e-4f);
    EXPECT_TRUE(tool.sculptFlipFaces);

    // A refusal keeps what was sculpted.
    scene.worldObjects[box]->faces.resize(maximumSculptFaces + 1);
    EXPECT_FALSE(StartSculptObject(tool, scene, box));
    EXPECT_FALSE(StartSculptObject(tool, scene, box + 1));
    EXPECT_EQ(FaceCount(*tool.sculptMesh), 12);
    scene.worldObjects[box]->faces.resize(maximumSculptFaces);
    EXPECT_TRUE(StartSculptObject(tool, scene, box));
    EXPECT_TRUE(StartSculptObject(tool, scene, -1));
    EXPECT_EQ(FaceCount(*tool.sculptMesh), 0);
}
