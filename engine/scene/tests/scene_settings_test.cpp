#include "engine/scene/scene_settings.h"

#include <gtest/gtest.h>

#include "engine/scene/scene_record.h"

TEST(SceneSettings, Options) {
    SceneRecord scene;
    SetSceneOption(scene, 1);
    SetSceneOption(scene, 5);
    EXPECT_TRUE(scene.singleLightSlot && scene.precalcOptionB);
    SetSceneOption(scene, 2);
    EXPECT_FALSE(scene.singleLightSlot || scene.precalcOptionB);
    SetSceneOption(scene, 36);
    EXPECT_TRUE(scene.reflectionMode && scene.bumpWaterOn);
    SetSceneOption(scene, 30);
    EXPECT_TRUE(scene.reflectionMode && !scene.bumpWaterOn);
    SetSceneOption(scene, 29);
    EXPECT_EQ(scene.keepTexturePixels, 555);
    SetSceneOption(scene, 37);
    SetSceneOption(scene, -1);
}

TEST(SceneSettings, Camera) {
    SceneRecord scene;
    scene.baseMatrix[12] = 100;
    SetSceneCamera(scene, {1, 2, 3}, {1, 2, 13});
    const Vec3 ahead = Transformed({1, 2, 8}, scene.viewMatrix);
    EXPECT_NEAR(ahead.x, 100, 1e-4f);
    EXPECT_NEAR(ahead.y, 0, 1e-4f);
    EXPECT_NEAR(ahead.z, 5, 1e-4f);
}

TEST(SceneSettings, ProjectedPoints) {
    Mat4 perspective;
    perspective[11] = 1;
    perspective[15] = 0;
    EXPECT_EQ(ProjectPointToScreen({2, 4, 8, 1}, Mat4()), (Vec4{2, 4, 8, 1}));
    EXPECT_EQ(ProjectPointToScreen({2, 4, 8, 1}, perspective), (Vec4{0.25f, 0.5f, 1, 1}));
    EXPECT_EQ(ProjectPointToScreen({2, 4, 0, 1}, perspective), (Vec4{0, 0, 0, 1}));
}
