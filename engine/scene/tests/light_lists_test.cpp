#include "engine/scene/light_lists.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/render/render_device.h"
#include "engine/scene/scene_bounds.h"
#include "engine/scene/tests/scene_fixture.h"

using testing::ElementsAre;

namespace {

// Seven rooms in a row.
struct LightLists : ::testing::Test {
    RenderDevice device;
    SceneRecord scene;

    void SetUp() override {
        scene.device = &device;
        for (int i = 0; i < 7; i++) {
            AddBox(scene, {10.0f * i, 0, 0}, {10, 4, 10});
        }
        ComputeObjectBounds(scene);
    }
    void AddLight(float x, float y = 0) {
        SetLight(device, scene.lightCount++, {x, y, 0}, 1, 1, 1, 0.5f, 12);
    }
    static std::vector<int> Stored(const std::array<int, maximumObjectLights>& slots) {
        return {slots.begin(), slots.begin() + 6};
    }
};

} // namespace

TEST_F(LightLists, RoomsKnowTheLightsAroundThem) {
    AddLight(60); // in the last room
    AddLight(21); // in room 2
    AddLight(11); // in room 1
    ComputeLightLists(scene);
    EXPECT_THAT(Stored(scene.worldObjects[0]->lightSlots), ElementsAre(2, 1, -1, -1, -1, -1));
    EXPECT_THAT(Stored(scene.worldObjects[2]->lightSlots), ElementsAre(1, 2, 0, -1, -1, -1));
    EXPECT_THAT(Stored(scene.worldObjects[6]->lightSlots), ElementsAre(0, 1, -1, -1, -1, -1));
    scene.worldObjects[2]->status = exterior;
    ComputeObjectBounds(scene);
    ComputeLightLists(scene);
    EXPECT_EQ(scene.worldObjects[2]->lightSlots[0], daylightNumber);
}

TEST_F(LightLists, AddedObjectsTakeTheNearest) {
    AddNumberedObjects(scene, 0, 1);
    scene.addedObjects[0]->x = 12;
    AddLight(1e9f); // too far for a number of two bytes
    for (int i = 0; i < 7; i++) {
        AddLight(60 - 10.0f * i);
    }
    ComputeLightLists(scene);
    EXPECT_EQ(scene.addedObjects[0]->worldIndex, 1);
    EXPECT_THAT(Stored(scene.addedObjects[0]->secondLightSlots), ElementsAre(6, 5, 7, 4, 3, 2));
    EXPECT_THAT(scene.addedObjects[0]->lightSlots[0], 6);

    // Outside: daylight comes first, but not for those that are added later.
    scene.worldObjects[0]->status = exterior;
    ComputeLightLists(scene);
    EXPECT_EQ(scene.addedObjects[0]->secondLightSlots[0], daylightNumber);
    ComputeAddedLightLists(scene, 0);
    EXPECT_EQ(scene.addedObjects[0]->secondLightSlots[0], 6);
}

// Things and figures that stand on the ground near a lamp don't take it away from the ground.
TEST(LightListsOutside, TheGroundKeepsItsLamps) {
    RenderDevice device;
    SceneRecord scene;
    scene.device = &device;
    const auto lampsOf = [&](int object) {
        const auto& slots = scene.worldObjects[object]->lightSlots;
        return std::vector<int>(slots.begin(), slots.begin() + 3);
    };
    const int ground = AddBox(scene, {0, 0, 0}, {20, 1, 20}, exterior);
    SetLight(device, scene.lightCount++, {0, -5, 0}, 1, 1, 1, 0.4f, 50);
    for (const char* neighbour : {"none", "crate", "figure"}) {
        SCOPED_TRACE(neighbour);
        if (neighbour != std::string("none")) {
            const int thing = AddBox(scene, {3, -2.1f, 0}, {3, 3, 3}, exterior);
            if (neighbour == std::string("figure")) {
                scene.worldObjects[thing]->y = -3;
                scene.worldSkeletons[thing] = std::make_unique<Skeleton>();
            }
        }
        ComputeObjectBounds(scene);
        ComputeLightLists(scene);
        for (int i = ground; i < WorldObjectCount(scene); i++) {
            EXPECT_THAT(lampsOf(i), ElementsAre(daylightNumber, 0, -1)) << i;
        }
    }
}

// A crate knows the ground's lamps, too, but its own one comes before them.
TEST(LightListsOutside, ManyLampsOfOthersLeaveRoomForOnesOwn) {
    constexpr int lamps = 17;
    RenderDevice device;
    SceneRecord scene;
    scene.device = &device;
    AddBox(scene, {0, 0, 0}, {100, 1, 100}, exterior);
    for (int i = 0; i < lamps; i++) {
        const float x = 5.0f * static_cast<float>(i - lamps / 2);
        AddBox(scene, {x, -1, 0}, {1, 1, 1}, exterior);
        SetLight(device, scene.lightCount++, {x, -4, 0}, 1, 1, 1, 0.4f, 100);
    }
    const int bench = AddBox(scene, {45, -1, 0}, {1, 1, 1}, exterior); // beside the last lamp
    ComputeObjectBounds(scene);
    ComputeLightLists(scene);
    for (int i = 0; i < lamps; i++) {
        EXPECT_EQ(scene.worldObjects[1 + i]->lightSlots[1], i); // behind daylight
    }
    EXPECT_EQ(scene.worldObjects[bench]->lightSlots[1], lamps - 1);
}

// A lamp on a post lights the street and its houses, not only the post.
TEST(LightListsOutside, LampsReachWhatStandsAroundThem) {
    RenderDevice device;
    SceneRecord scene;
    scene.device = &device;
    AddBox(scene, {0, 0, 0}, {60, 0.1f, 60}, exterior);
    AddBox(scene, {0, -2, 0}, {0.2f, 4, 0.2f}, exterior);
    AddBox(scene, {8, -4, 0}, {6, 8, 6}, exterior);
    const int farHouse = AddBox(scene, {28, -4, 0}, {6, 8, 6}, exterior);
    SetLight(device, scene.lightCount++, {0, -4.3f, 0}, 1, 1, 1, 0.4f, 12);
    ComputeObjectBounds(scene);
    ComputeLightLists(scene);
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        EXPECT_EQ(scene.worldObjects[i]->lightSlots[1], i == farHouse ? -1 : 0) << i;
    }
}

// The last lamp of many hangs on a post beside the house, the others over the far end of the
// ground. Two more have the house as their nearest object, but are further away.
TEST(LightListsOutside, TheNearestLampsCome) {
    constexpr int lamps = 20;
    RenderDevice device;
    SceneRecord scene;
    scene.device = &device;
    AddBox(scene, {0, 0, 0}, {100, 1, 100}, exterior);
    const int house = AddBox(scene, {30, -2.5f, 0}, {4, 4, 4}, exterior);
    AddBox(scene, {34, -2.5f, 0}, {0.2f, 4, 0.2f}, exterior);
    AddNumberedObjects(scene, 0, 1);
    scene.addedObjects[0]->x = 36;
    for (int i = 0; i < lamps; i++) {
        const Vec3 place = i == lamps - 1 ? Vec3{34, -5, 0} : Vec3{-20, -5, static_cast<float>(i)};
        SetLight(device, scene.lightCount++, place, 1, 1, 1, 0.4f, 12);
    }
    for (const float z : {0.0f, 1.0f}) {
        SetLight(device, scene.lightCount++, {22, -5, z}, 1, 1, 1, 0.4f, 12);
    }
    ComputeObjectBounds(scene);
    ComputeLightLists(scene);
    EXPECT_EQ(scene.worldObjects[house]->lightSlots[1], lamps - 1);
    EXPECT_EQ(scene.addedObjects[0]->secondLightSlots[1], lamps - 1);
}
