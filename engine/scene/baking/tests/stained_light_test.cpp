#include "engine/scene/baking/stained_light.h"

#include "engine/scene/baking/lightmap_baking.h"
#include "engine/scene/baking/tests/baking_fixture.h"

namespace {

// Panes of 4 x 4 over the ground, with the sun straight above.
struct StainedLight : BakingTest {
    StainedLight() {
        scene.lightDirection = {0, 1, 0};
        SceneTextureSlot& texture = scene.textureSlots[7];
        texture.used = true;
        texture.storedFlags = 2;
        texture.picture.EditHeld().width = 2;
        texture.picture.EditHeld().height = 1;
        texture.picture.EditHeld().pixels = {255, 0, 0, 255, 0, 255, 0, 255};
    }

    int AddPane(const Vec3& position, float side = 4) {
        const int pane = AddFloor(side, 2);
        Object3D& object = *scene.worldObjects[pane];
        object.x = position.x;
        object.y = position.y;
        object.z = position.z;
        object.faces[0].nt = object.faces[1].nt = 7;
        TransformObjectVertices(object);
        return pane;
    }
};

} // namespace

TEST_F(StainedLight, ColorsOfTheTexture) {
    AddFloor(4, 0);
    AddPane({0, -2, 0});
    const std::vector<StainedObject> objects = FindStainedObjects(scene);
    ASSERT_EQ(objects.size(), 1u);
    const auto colorAt = [&](const Vec3& point) {
        return SampleEmitTextureDaylight(scene, objects[0], point);
    };
    EXPECT_EQ(colorAt({1, 0, 1}), (Vec3{1, 0, 0}));
    EXPECT_EQ(colorAt({3, 0, 1}), (Vec3{0, 1, 0}));
    EXPECT_EQ(colorAt({3, -3, 1}), std::nullopt); // above it
    EXPECT_EQ(colorAt({9, 0, 1}), std::nullopt);
    scene.textureSlots[7].picture.EditHeld().pixels.clear(); // for good: there is no stored copy
    scene.textureSlots[7].averageColor = 0x0000FF;
    EXPECT_EQ(SampleEmitTextureDaylight(scene, FindStainedObjects(scene)[0], {3, 0, 1}),
              (Vec3{1, 0, 0}));
}

// The panes of a house in centimetres: their light falls straight down there, too.
TEST_F(StainedLight, LargePanesThrowNoLargerLight) {
    AddPane({0, -200, 0}, 400);
    const std::vector<StainedObject> panes = FindStainedObjects(scene);
    EXPECT_EQ(SampleEmitTextureDaylight(scene, panes.at(0), {350, 0, 10}), (Vec3{0, 1, 0}));
    EXPECT_EQ(SampleEmitTextureDaylight(scene, panes.at(0), {450, 0, 10}), std::nullopt);
}

// Each of several windows lets its own light in.
TEST_F(StainedLight, TwoWindows) {
    const int floor = AddFloor(4, 0);
    AddPane({-2.1f, -2, 0});
    AddPane({20, -2, 0});
    scene.worldObjects[floor]->lightSlots[0] = daylightNumber;
    scene.shadowsInLightmaps = true;
    scene.ambient2 = {0, 0, 0, 1};
    LitObject lit = DivideIntoPatches(scene, floor);
    ASSERT_TRUE(BakeLightmaps(scene, {&lit, 1}));
    int green = 0, dark = 0;
    for (size_t i = 0; i < lit.lightmaps[0].tiles[0].size(); i += 4) {
        const uint8_t* pixel = &lit.lightmaps[0].tiles[0][i];
        green += pixel[1] == 255 && pixel[0] == 0;
        dark += pixel[1] == 0 && pixel[0] == 0;
    }
    EXPECT_EQ(green, 32);
    EXPECT_EQ(dark, 32);
}
