#include "engine/scene/light_selection.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/geometry/tests/random_places.h"
#include "engine/render/render_device.h"
#include "engine/scene/scene_record.h"

using testing::ElementsAre;

namespace {

// Lights ahead of the eye at depths 10, 20 ...
struct LightSelection : ::testing::Test {
    RenderDevice device;
    SceneRecord scene;
    Object3D object;

    void SetUp() override {
        scene.device = &device;
        SetProjectionForSize(device, 900, 900);
        scene.lightCount = 6;
        for (int i = 0; i < scene.lightCount; i++) {
            SetLight(device, i, {0, 0, 10.0f * (i + 1)}, 1, 1, 1, 0.5f, 12);
        }
    }
    void Store(int a, int b, int c) {
        object.lightSlots[0] = a;
        object.lightSlots[1] = b;
        object.lightSlots[2] = c;
    }
};

} // namespace

TEST_F(LightSelection, VisibleLights) {
    device.lights[1].position = {0, 0, -50};
    scene.camera = {0, 0, 45};
    ComputeVisibleLights(scene);
    std::vector<int> lights;
    for (const auto& light : scene.visibleLights) {
        lights.push_back(light.light);
    }
    EXPECT_THAT(lights, ElementsAre(3, 4, 2, 5, 0));
}

TEST_F(LightSelection, StoredLightsComeFirst) {
    Store(daylightNumber, 5, 3);
    EXPECT_THAT(SelectLightsInRoom(scene, FirstLightSlots(object), {0, 0, 40}),
                ElementsAre(daylightNumber, 3, 5));
    EXPECT_THAT(SelectObjectLights(scene, &object, {0, 0, 40}), ElementsAre(daylightNumber, 5, 3));
    Store(5, 0, 3);
    EXPECT_THAT(SelectLightsInRoom(scene, FirstLightSlots(object), {0, 0, 40}),
                ElementsAre(3, 5, 0));
    Store(9, 1, -1); // one that was deleted
    EXPECT_THAT(SelectLightsInRoom(scene, FirstLightSlots(object), {0, 0, 40}),
                ElementsAre(1, -1, -1));
}

TEST_F(LightSelection, VisibleLightsFillUp) {
    ComputeVisibleLights(scene);
    Store(3, -1, -1);
    EXPECT_THAT(SelectObjectLights(scene, &object, {0, 0, 41}), ElementsAre(3, 4, 2));
    EXPECT_THAT(SelectObjectLights(scene, nullptr, {0, 0, 41}), ElementsAre(daylightNumber, 3, 4));
    // Only those that reach it: 1.2 times the square of their range.
    EXPECT_THAT(SelectObjectLights(scene, nullptr, {0, 0, 73}), ElementsAre(daylightNumber, 5, -1));
    EXPECT_THAT(SelectObjectLights(scene, nullptr, {0, 0, 74}),
                ElementsAre(daylightNumber, -1, -1));
}

// Lamps come, go and move between the frames.
TEST_F(LightSelection, FindsWhatAskingAllLampsFinds) {
    RandomPlaces random;
    for (int frame = 0; frame < 10; frame++) {
        scene.lightCount = random.Below(300);
        for (int i = 0; i < scene.lightCount; i++) {
            const float range = random.Between(0, i % 50 == 49 ? 500 : 12);
            SetLight(device, i, random.Place(30), 1, 1, 1, 0.5f, range);
        }
        ComputeVisibleLights(scene);
        for (int i = 0; i < 300; i++) {
            const Vec3 point = random.Place(40);
            const auto distance = [&](const SceneLighting::VisibleLight& lamp) {
                return Vec3LengthSquared(lamp.centre - point);
            };
            std::vector<SceneLighting::VisibleLight> near = scene.visibleLights;
            std::erase_if(near, [&](auto& lamp) { return distance(lamp) >= lamp.reachSquared; });
            std::ranges::stable_sort(near, {}, distance);
            near.resize(2, {.light = -1});
            ASSERT_THAT(SelectObjectLights(scene, nullptr, point),
                        ElementsAre(daylightNumber, near[0].light, near[1].light));
        }
    }
}
