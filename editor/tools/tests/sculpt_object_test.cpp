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

TEST(SculptObject, NewFacesMoveWithTheOldOnes) {
    SceneRecord scene;
    const int box = AddBox(scene, {10, 0, 0}, {2, 4, 6}, exterior);
    Object3D& mesh = *scene.worldObjects[box];
    VertexKey& raised = mesh.keys.emplace_back();
    for (ObjectVertex& vertex : mesh.vertices) {
        vertex.bones = {3, 0, 0, 0};
        vertex.weights = {1, 0, 0, 0};
        raised.vertices.push_back({Position(vertex) - Vec3{0, 7, 0}, vertex.normal});
    }
    SculptTool tool;
    ASSERT_TRUE(StartSculptObject(tool, scene, box));
    tool.sculptPoints = {{12, 0, 0}, {13, 0, 0}, {13, 1, 0}};
    AddSculptFaces(tool, {0, 0, 1}, [](const Vec3&) { return -1; });
    const Object3D& built = *tool.sculptMesh;
    ASSERT_EQ(VertexCount(built), VertexCount(mesh) + 3);
    EXPECT_EQ(built.vertices.back().bones[0], 3);
    EXPECT_NEAR(built.keys[0].vertices.back().position.y, built.vertices.back().y - 7, 1e-4f);
}
