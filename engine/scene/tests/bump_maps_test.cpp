#include "engine/scene/bump_maps.h"

#include <gtest/gtest.h>

#include <map>

#include "engine/scene/scene_record.h"

namespace {

// Sizes of the textures that the device would have.
struct BumpMaps : ::testing::Test {
    BumpMaps() {
        scene.textureActions.freeTexture = [this](int texture) { widths.erase(texture); };
        scene.textureActions.createTexture = [this](int texture, int width, int height,
                                                    std::span<const uint8_t> rgba, bool) {
            EXPECT_EQ(rgba.size(), size_t{4} * width * height);
            widths[texture] = width;
        };
        scene.textureActions.updateTexture = [this](int texture, int x, int y, int width,
                                                    int height, std::span<const uint8_t> rgba) {
            EXPECT_EQ(rgba.size(), size_t{4} * width * height);
            updates[texture] = {x, y, width, height};
        };
    }

    SceneRecord scene;
    std::map<int, int> widths;
    std::map<int, std::array<int, 4>> updates;
};

ImageBuffer Heights(int width, int height) {
    ImageBuffer heights;
    EXPECT_TRUE(CreateImage(heights, width, height, true));
    return heights;
}

} // namespace

TEST_F(BumpMaps, Textures) {
    using Widths = std::map<int, int>;
    scene.bumpMode = 1;
    SetBumpMapFromHeights(scene, 5, Heights(20, 10));
    EXPECT_EQ(widths, (Widths{{5 + 448, 20}, {5 + 1120, 20}, {5 + 2496, 20}}));
    scene.bumpMode = 0;
    SetBumpMapFromHeights(scene, 5, Heights(30, 10));
    EXPECT_EQ(widths, (Widths{{5 + 448, 30}}));
    SetBumpMapFromHeights(scene, 5, {.width = 30, .height = 10}); // its pixels were let go
    EXPECT_TRUE(widths.empty());
    SetBumpMapFromHeights(scene, textureSlotCount, Heights(30, 10));
    EXPECT_TRUE(widths.empty());
}

// A map that a decoder prepared is of the full size, not of the preview.
TEST_F(BumpMaps, PreparedMapOfOtherSize) {
    scene.bumpSlots[0].normalMap = {.pixels = std::vector<uint8_t>(400), .width = 10, .height = 10};
    SetBumpMapFromHeights(scene, 0, Heights(20, 20));
    EXPECT_EQ(widths[448], 20);
    EXPECT_TRUE(scene.bumpSlots[0].normalMap.pixels.empty());
}

TEST_F(BumpMaps, UpdatedArea) {
    scene.bumpSlots[2].picture = Heights(64, 32);
    scene.bumpMode = 1;
    UpdateBumpRect(scene, 2, {-5, 20, 30, 30});
    EXPECT_EQ(updates.size(), 3u);
    EXPECT_EQ(updates[2 + 448], (std::array{0, 20, 25, 12}));
    updates.clear();
    UpdateBumpRect(scene, 2, {64, 0, 5, 5});
    UpdateBumpRect(scene, 3, {0, 0, 5, 5});
    EXPECT_TRUE(updates.empty());
}
