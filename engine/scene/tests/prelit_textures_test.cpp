#include "engine/scene/prelit_textures.h"

#include <gtest/gtest.h>

#include "engine/scene/scene_record.h"

// A slope to the right, lit from straight above, from its low and from its high side.
TEST(PrelitTextures, LightOnRelief) {
    SceneRecord scene;
    int texture = 0;
    std::vector<uint8_t> pixels;
    scene.textureActions.createTexture = [&](int number, int, int, std::span<const uint8_t> rgba,
                                             bool) {
        texture = number;
        pixels.assign(rgba.begin(), rgba.end());
    };
    scene.textureSlots[7].used = true;
    ASSERT_TRUE(CreateImage(scene.textureSlots[7].picture.EditHeld(), 8, 8));
    std::fill(scene.textureSlots[7].picture.EditHeld().pixels.begin(),
              scene.textureSlots[7].picture.EditHeld().pixels.end(), 100);
    scene.ambient = {1, 0.5f, 0, 1};
    ImageBuffer heights;
    ASSERT_TRUE(CreateImage(heights, 32, 32, true));

    scene.prelitTextures = true;
    BuildPrelitTexture(scene, 7, heights);
    EXPECT_TRUE(pixels.empty()); // no plants
    scene.vegetals.resize(1);

    const auto middleAfter = [&](const Vec3& direction) {
        scene.lightDirection = direction;
        BuildPrelitTexture(scene, 7, heights);
        EXPECT_EQ(texture, 7 + 2944);
        const uint8_t* pixel = &pixels.at((4 * 8 + 4) * 4);
        EXPECT_NEAR(pixel[1], pixel[0] / 2, 1);
        EXPECT_EQ(pixel[2], 0);
        EXPECT_EQ(pixel[3], 255);
        return static_cast<int>(pixel[0]);
    };
    EXPECT_EQ(middleAfter({0, 1, 0}), 200); // flat
    for (size_t i = 0; i < heights.pixels.size(); i++) {
        heights.pixels[i] = static_cast<uint8_t>(i % 32 * 8);
    }
    const int above = middleAfter({0, 1, 0});
    EXPECT_LT(above, 200);
    EXPECT_GT(middleAfter({0.7f, 0.7f, 0}), above); // towards the rise
    EXPECT_LT(middleAfter({-0.7f, 0.7f, 0}), above);
}
