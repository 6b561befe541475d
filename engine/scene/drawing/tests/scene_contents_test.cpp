#include "engine/scene/drawing/scene_contents.h"

#include "engine/scene/drawing/object_visibility.h"
#include "engine/scene/drawing/shadow_maps.h"
#include "engine/scene/drawing/tests/drawing_test.h"
#include "engine/scene/scene_buffers.h"

using SceneContentsTest = DrawingTest;

// A room and an object in it, first without lamps and then with the light of one.
TEST_F(SceneContentsTest, AmbientThenLamp) {
    UseMethod(0);
    LookAt({0, 0, 0}, {0, 0, 1});
    AddWorldCube(roomStatus, {0, 0, 0}, 10);
    AddAddedCube({0, 0, 3}, 1);
    AddLamp({0, 0, 1}, {0, 1, 0}, 1, 100);
    scene.ambient2 = {0.2f, 0, 0, 1};
    PrepareFrame();

    ScenePass pass(state, scene);
    pass.purpose = DrawPurpose::Ambient;
    SetPassStates(pass);
    EXPECT_TRUE(DrawSceneContents(pass));
    EXPECT_EQ(At(32, 32), (Pixel{51, 0, 0, 255}));
    EXPECT_EQ(At(2, 32), (Pixel{51, 0, 0, 255}));

    const PassLight lamp = LightOfScene(pass, 0);
    pass.purpose = DrawPurpose::Light;
    pass.light = &lamp;
    SetPassStates(pass);
    EXPECT_TRUE(DrawSceneContents(pass));
    EXPECT_GT(At(32, 32)[1], At(2, 32)[1]); // the object is nearer to the lamp
    EXPECT_GT(At(2, 32)[1], 10);
    EXPECT_EQ(At(32, 32)[0], 51);
}

TEST_F(SceneContentsTest, OrderOfAddedObjects) {
    for (const float z : {5.0f, 9.0f, 3.0f, 7.0f, 1.0f}) {
        AddAddedCube({0, 0, z}, 0.1f);
    }
    scene.addedStates[3].drawOrder = 1;
    scene.addedStates[4].drawOrder = -1;
    // Its origin lies far behind it.
    Object3D& nearest = *scene.addedObjects[AddAddedCube({0, 0, 12}, 0.1f)];
    for (ObjectVertex& vertex : nearest.vertices) {
        vertex.z -= 10;
    }
    LookAt({0, 0, 0}, {0, 0, 1});
    PrepareFrame();
    std::vector<int> order = {0, 1, 2, 3, 4, 5};
    SortAddedObjects(scene, scene.camera, order);
    EXPECT_EQ(order, (std::vector{4, 1, 0, 2, 5, 3}));
}

// Who leaves the picture doesn't take his shadow with him.
TEST_F(SceneContentsTest, ShadowsOfFiguresBesideThePicture) {
    UseMethod(2);
    const int figure = AddWorldCube(solidStatus, {12, 0, 10}, 1);
    auto skeleton = std::make_unique<Skeleton>();
    InitBone(*skeleton, -1, 0);
    skeleton->root = 0;
    skeleton->skinned = 1;
    scene.worldSkeletons[figure] = std::move(skeleton);
    CreateWorldVertexBuffer(scene, figure);
    LookAt({0, 0, 0}, {0, 0, 1});
    PrepareFrame();

    ScenePass pass(state, scene);
    pass.purpose = DrawPurpose::Ambient;
    EXPECT_FALSE(DrawSceneContents(pass));
    const PassLight lamp = {.position = {20, 0, 10}, .range = 100};
    CasterNotes notes;
    pass.purpose = DrawPurpose::ShadowMap;
    pass.reach = LightReach::Distance;
    pass.light = &lamp;
    pass.notes = &notes;
    EXPECT_TRUE(DrawSceneContents(pass));
}

// Out of doors an object's room is only what stands nearest, a fence or the ground under it. That
// may lie behind the eye, and takes neither the object nor its shadow with it.
TEST_F(SceneContentsTest, NothingOutsideHidesItsNeighbours) {
    UseMethod(2);
    AddWorldCube(exteriorStatus, {0, 0, 50}, 200);
    scene.worldObjects[0]->lightSlots[0] = daylightNumber;
    const int crate = AddAddedCube({0, 0, 6}, 10);
    scene.addedObjects[crate]->status2 = 2;
    LookAt({0, 0, 0}, {0, 0, 1});
    PrepareFrame();
    ASSERT_EQ(scene.addedStates[crate].room, 0);
    scene.worldStates[0].inView = scene.worldStates[0].inRange = false;
    for (const bool isMirrored : {false, true}) {
        ScenePass pass(state, scene);
        pass.purpose = DrawPurpose::Ambient;
        pass.isMirrored = isMirrored;
        EXPECT_TRUE(DrawSceneContents(pass, {.world = false}));
    }
    ScenePass pass(state, scene);
    const PassLight sun = DaylightOfScene(pass);
    CasterNotes notes;
    pass.purpose = DrawPurpose::ShadowMap;
    pass.light = &sun;
    pass.notes = &notes;
    EXPECT_TRUE(DrawSceneContents(pass, {.world = false}));
}
