#include "engine/scene/room_lookups.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <limits>

#include "engine/geometry/tests/random_places.h"
#include "engine/scene/scene_bounds.h"
#include "engine/scene/tests/scene_fixture.h"

namespace {

std::vector<int> Marked(SceneRecord& scene, int start, int maxDepth) {
    ClearConnectedMarks(scene);
    MarkConnectedWorldObjects(scene, start, maxDepth);
    std::vector<int> marked;
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        if (scene.worldStates[i].connectedMark) {
            marked.push_back(i);
        }
    }
    return marked;
}

} // namespace

TEST(RoomLookups, ObjectsAtPoints) {
    SceneRecord scene;
    AddBox(scene, {100, 0, 0}, {40, 2, 40}, exterior);
    AddBox(scene, {0, 0, 0}, {10, 4, 10});  // room
    AddBox(scene, {0, -1, 0}, {20, 8, 20}); // around it, and higher: its top is at -5
    ComputeObjectBounds(scene);
    struct Case {
        Vec3 point;
        int atPoint, insider;
    };
    // With and without the tree of boxes.
    for (const bool withTree : {true, false}) {
        if (!withTree) {
            scene.worldBoxes.reset();
        }
        for (const Case& c : {
                 Case{{0, 0, 0}, 1, 2}, // its lowest point is at 3, that of the room at 2
                 Case{{7, 0, 0}, 2, 2},
                 Case{{100, 0, 0}, 0, 0},
                 Case{{100, -4.5f, 0}, 0, 0}, // over the ground
                 Case{{100, -50, 0}, 0, 0},   // far above: the nearest
                 Case{{7, 50, 0}, 2, -1},     // below
                 Case{{-124, 0, 0}, 1, -1},
             }) {
            EXPECT_EQ(FindWorldObjectAtPoint(scene, c.point), c.atPoint) << c.point.x;
            EXPECT_EQ(FindWorldObjectInsider(scene, c.point), c.insider) << c.point.x;
            const ManyRoomLookups lookups(scene);
            for (int i = 0; i < 3; i++) {
                EXPECT_EQ(FindWorldObjectInsider(scene, c.point), c.insider) << c.point.x;
            }
        }
    }
    scene.worldSkeletons[2] = std::make_unique<Skeleton>(); // a figure is no room
    EXPECT_EQ(FindWorldObjectInsider(scene, {0, 0, 0}), 1);
    EXPECT_EQ(FindWorldObjectInsider(SceneRecord(), {0, 0, 0}), -1);
    EXPECT_EQ(FindWorldObjectAtPoint(SceneRecord(), {0, 0, 0}), -1);
}

// What stands nearer in the way from the point to the nearer object decides.
TEST(RoomLookups, RoomInTheExterior) {
    SceneRecord scene;
    AddBox(scene, {0, 0, 0}, {10, 10, 10});
    AddBox(scene, {0, 0, 0}, {40, 40, 40}, exterior);
    ComputeObjectBounds(scene);
    EXPECT_EQ(FindWorldObjectInsider(scene, {1, 1, 1}), 0);
}

TEST(RoomLookups, ConnectedRooms) {
    SceneRecord scene;
    for (int i = 0; i < 5; i++) {
        AddBox(scene, {10.0f * i, 0, 0}, {10, 4, 10}); // a row of rooms
    }
    AddBox(scene, {0, -20, 3}, {1, 1, 1}); // above the first one
    AddBox(scene, {200, 0, 0}, {4, 4, 4}); // two small rooms
    AddBox(scene, {204, 0, 0}, {4, 4, 4});
    ComputeObjectBounds(scene);
    EXPECT_THAT(Marked(scene, 0, 0), testing::ElementsAre(0, 5));
    EXPECT_THAT(Marked(scene, 0, 2), testing::ElementsAre(0, 1, 2, 5));
    EXPECT_THAT(Marked(scene, 7, 0), testing::ElementsAre(6, 7));
    EXPECT_THAT(Marked(scene, -1, 2), testing::IsEmpty());
}

TEST(RoomLookups, WhatStandsInRoomsOfAnySize) {
    RandomPlaces random;
    for (const float size : {5.0f, 70.0f, 480.0f, 2000.0f}) {
        SceneRecord scene;
        AddBox(scene, {}, {size, 1, size});
        std::vector<int> expected = {0};
        for (int i = 1; i < 200; i++) {
            const Vec3 place = random.Place(size);
            AddBox(scene, place, {1, 1, 1});
            if (std::max(std::abs(place.x), std::abs(place.z)) < size / 2 + 0.3f) {
                expected.push_back(i);
            }
        }
        ComputeWorldObjectBoxes(scene);
        for (int i = 1; i < 200; i++) {
            scene.worldObjects[i]->calcBox = {1, -1, 1, -1, 1, -1}; // nothing stands in these
        }
        EXPECT_EQ(Marked(scene, 0, 0), expected) << size;
    }
}

// The map asks a tree there. One floor is nowhere, and one has no end.
TEST(RoomLookups, FloorsOfTower) {
    SceneRecord scene;
    for (int floor = 0; floor < 300; floor++) {
        AddBox(scene, {0, -3.0f * static_cast<float>(floor), 0}, {5, 3, 5});
    }
    ComputeWorldObjectBoxes(scene);
    scene.worldObjects[0]->calcBox.fill(std::numeric_limits<float>::quiet_NaN());
    scene.worldObjects[1]->calcBox[1] = std::numeric_limits<float>::infinity();
    const ManyRoomLookups lookups(scene);
    for (int floor = 1; floor < 300; floor++) {
        const float justBelow = 1.6f - 3.0f * static_cast<float>(floor);
        EXPECT_EQ(FindWorldObjectInsider(scene, {1, justBelow, 1}), floor);
    }
    EXPECT_EQ(FindWorldObjectInsider(scene, {1, 0, 1}), -1);
}
