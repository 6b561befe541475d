#include "engine/scene/vegetal_shadow_textures.h"

#include <gtest/gtest.h>

#include <map>
#include <set>

#include "engine/render/builtin_textures.h"
#include "engine/scene/scene_record.h"

TEST(VegetalShadowTextures, OnesOwnForEachPlant) {
    const SceneRecord scene;
    std::set<int> textures;
    for (int i = 0; i < maximumVegetals; i++) {
        const int texture = VegetalShadowTexture(scene, i);
        EXPECT_TRUE(texture == -1 || textures.insert(texture).second);
    }
    EXPECT_EQ(*textures.begin(), 1700);
    for (const int other : {int{firstPanelTexture}, glowTextureOffset, prelitTextureOffset}) {
        EXPECT_FALSE(textures.contains(other)) << other;
    }
    EXPECT_LT(*textures.rbegin(), 4096);
}

TEST(VegetalShadowTextures, Reloaded) {
    SceneRecord scene;
    std::map<int, std::vector<uint8_t>> shown;
    scene.textureActions.createTexture = [&](int texture, int, int, std::span<const uint8_t> rgba,
                                             bool) {
        shown[texture].assign(rgba.begin(), rgba.end());
    };
    scene.textureActions.freeTexture = [&](int texture) { shown.erase(texture); };
    scene.vegetals.resize(2);
    scene.vegetals[1].shadowSize = 1;
    scene.vegetals[1].shadowCoverage = {77};
    ReloadVegetalShadowTextures(scene);
    EXPECT_EQ(shown.size(), 1u); // the first plant has no map
    EXPECT_EQ(shown[1701], (std::vector<uint8_t>{255, 255, 255, 77}));

    scene.bumpMapping = false;
    scene.ambient = {1, 0.5f, 2, 1};
    ReloadVegetalShadowTextures(scene);
    EXPECT_EQ(shown[1701], (std::vector<uint8_t>{255, 127, 255, 77}));
    FreeVegetalShadowTextures(scene);
    EXPECT_TRUE(shown.empty());
}
