#include "engine/scene/scene_bounds.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/scene/tests/scene_fixture.h"

using testing::ElementsAre;
using testing::IsEmpty;

TEST(SceneBounds, NeighboursOfRooms) {
    SceneRecord scene;
    AddBox(scene, {0, 0, 0}, {10, 4, 10});           // a room,
    AddBox(scene, {10, 0, 0}, {10, 4, 10});          // one beside it,
    AddBox(scene, {50, 0, 0}, {10, 4, 10});          // and one alone
    AddBox(scene, {1, 0, 1}, {1, 1, 1});             // a table in the first room
    AddBox(scene, {0, 0, 0}, {10, 4, 10}, exterior); // the ground around it
    AddWorldObject(scene, std::make_unique<Object3D>());
    ComputeObjectBounds(scene);
    EXPECT_THAT(scene.worldObjects[3]->calcBox, ElementsAre(0.5f, 1.5f, -0.5f, 0.5f, 0.5f, 1.5f));
    EXPECT_FLOAT_EQ(BoxRadius(*scene.worldObjects[3]), std::sqrt(0.75f));
    EXPECT_THAT(scene.worldStates[0].neighbours, ElementsAre(1, 3, 4));
    EXPECT_THAT(scene.worldStates[1].neighbours, ElementsAre(0, 4));
    EXPECT_THAT(scene.worldStates[2].neighbours, ElementsAre(2, 2));
    EXPECT_THAT(scene.worldStates[3].neighbours, ElementsAre(0));
    EXPECT_THAT(scene.worldStates[5].neighbours, IsEmpty());
}

// Two exterior boxes that touch are joined only where there is ground between their middles.
TEST(SceneBounds, ExteriorNeedsGround) {
    SceneRecord scene;
    AddBox(scene, {0, 0, 0}, {10, 1, 10}, exterior);
    AddBox(scene, {10, 0, 0}, {10, 1, 10}, exterior);
    AddBox(scene, {30, 0, 0}, {10, 1, 10}, exterior);
    ComputeObjectBounds(scene);
    EXPECT_TRUE(AreWorldObjectsJoined(scene, 0, 1));
    EXPECT_FALSE(AreWorldObjectsJoined(scene, 0, 2));
    scene.worldObjects[2]->status = 0;
    EXPECT_TRUE(AreWorldObjectsJoined(scene, 0, 2));
}

TEST(SceneBounds, InstancesHaveTheirSourcesBox) {
    SceneRecord scene;
    AddNumberedObjects(scene, 0, 1);
    auto box = std::make_unique<Object3D>();
    CreateBoxMesh(*box, 2, 4, 6);
    box->x = 10;
    AddAddedObject(scene, std::move(box));
    scene.addedObjects[0]->impostorIndex = 1;
    scene.addedObjects[0]->y = 5;
    ComputeAddedObjectBounds(scene);
    EXPECT_THAT(scene.addedObjects[0]->calcBox, ElementsAre(-1, 1, 3, 7, -3, 3));
    EXPECT_EQ(scene.addedObjects[0]->radius, scene.addedObjects[1]->radius);

    scene.addedObjects[0]->ry = 90;
    ComputeAddedObjectBounds(scene);
    const std::array<float, 6>& turned = scene.addedObjects[0]->calcBox;
    EXPECT_NEAR(turned[0], -3, 1e-5f);
    EXPECT_NEAR(turned[5], 1, 1e-5f);
}

// A full scene of single rooms takes no time that grows with its square.
TEST(SceneBounds, ManyObjects) {
    SceneRecord scene;
    for (int i = 0; i < maximumSceneObjects; i++) {
        AddBox(scene, {10.0f * (i % 90), 0, 10.0f * (i / 90)}, {10, 4, 10});
    }
    ComputeObjectBounds(scene);
    EXPECT_THAT(scene.worldStates[91].neighbours, testing::SizeIs(8));
}
