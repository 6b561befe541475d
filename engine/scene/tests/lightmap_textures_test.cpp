#include "engine/scene/lightmap_textures.h"

#include <gtest/gtest.h>

#include "engine/render/render_device.h"
#include "engine/scene/tests/scene_fixture.h"
#include "platform/gpu/recording_gpu.h"

namespace {

struct LightmapTextures : ::testing::Test {
    LightmapTextures() {
        device.gpu = std::make_unique<RecordingGpuDevice>();
        scene.device = &device;
    }

    // The first pixel that the device shows of the tile.
    std::array<int, 3> ColorOf(int tile) {
        const LightmapTile* found = GetLightmapTile(device, tile);
        if (found == nullptr) {
            return {-1};
        }
        const GpuRect area = LightmapTileArea(device.lightmapAtlas, *found);
        const TextureSlot* page = GetTextureSlot(*device.lightmaps, found->page);
        const auto& texture = static_cast<const RecordedTexture&>(*page->texture);
        const uint8_t* pixel = &texture.pixels[0][4 * (area.y * texture.width + area.x)];
        return {pixel[0], pixel[1], pixel[2]};
    }

    RenderDevice device;
    SceneRecord scene;
};

using Color = std::array<int, 3>;

LightmapSet MakeSet(int cells, int firstColor) {
    LightmapSet set{.cells = cells};
    for (std::vector<uint8_t>& tile : set.tiles) {
        tile.assign(16 * 16 * 4, static_cast<uint8_t>(firstColor++));
    }
    return set;
}

} // namespace

TEST_F(LightmapTextures, DefaultTiles) {
    scene.ambient = {1, 0.5f, 0, 1};
    scene.ambient2 = {0, 2, 1, 1};
    scene.underwaterLightColor = {0.5f, 0.5f, 1, 1};
    for (int i = 0; i < 2; i++) {
        ResetDefaultLightmaps(scene);
        EXPECT_EQ(device.lightmapAtlas.tiles.size(), 8u);
        EXPECT_EQ(ColorOf(0), (Color{255, 127, 0}));
        EXPECT_EQ(ColorOf(1), (Color{127, 63, 0}));
        EXPECT_EQ(ColorOf(2), (Color{127, 127, 0}));
        EXPECT_EQ(ColorOf(3), (Color{0, 255, 255}));
        EXPECT_EQ(ColorOf(7), (Color{0, 0, 0}));
        EXPECT_EQ(scene.nextLightmapTile, 8);
    }
}

TEST_F(LightmapTextures, PendingTiles) {
    for (int i = 0; i < 4; i++) {
        AddBox(scene, {}, {1, 1, 1});
        scene.worldStates[i].smoothing = i == 1 ? 1 : 0;
    }
    scene.worldStates[0].pendingLightmaps = {MakeSet(4, 10), MakeSet(1, 20)};
    scene.worldStates[1].pendingLightmaps = {MakeSet(4, 30)};
    scene.worldStates[2].pendingLightmaps = {MakeSet(3, 40)}; // no such size
    scene.worldStates[3].pendingLightmaps = {MakeSet(2, 50)};
    ResetDefaultLightmaps(scene);
    UploadPendingLightmapTiles(scene);
    EXPECT_EQ(device.lightmapAtlas.tiles.size(), 8u + 3 * 8);
    EXPECT_EQ(ColorOf(8), (Color{10, 10, 10}));
    EXPECT_EQ(ColorOf(16 + 7), (Color{27, 27, 27}));
    EXPECT_EQ(ColorOf(24), (Color{50, 50, 50}));
    EXPECT_TRUE(scene.worldStates[0].pendingLightmaps.empty());
    EXPECT_EQ(scene.worldStates[1].pendingLightmaps.size(), 1u);
}

// There are 4,088 pages, and a whole tile of 128 texels a side fills one. Four by four small ones
// take its place.
TEST(FittingLightmapSize, LeavesRoomForAll) {
    constexpr int pages = 4088 - defaultLightmapCount;
    struct Case {
        int size, cells, count, fitting;
    };
    for (const Case& c :
         {Case{128, 4, pages, 128}, Case{128, 4, pages + 1, 64}, Case{128, 4, 4 * pages, 64},
          Case{128, 4, 5 * pages, 32}, Case{128, 1, 16 * pages, 128}, Case{16, 4, pages + 1, 16}}) {
        EXPECT_EQ(FittingLightmapSize(c.size, std::vector<int>(c.count, c.cells)), c.fitting)
            << c.size << " " << c.cells << " " << c.count;
    }
}

TEST(LightmapHooks, TileWithoutLight) {
    struct Case {
        int lightmap, lights, withoutFirst, withoutSecond;
    };
    for (const Case& c : {Case{0, 3, 0, 0}, Case{40, 1, 0, 40}, Case{40, 2, 40, 0},
                          Case{40, 3, 39, 37}, Case{40, 4, 40, 40}, Case{40, 5, 39, 40},
                          Case{40, 6, 40, 38}, Case{40, 7, 39, 38}, Case{40, 9, 40, 40}}) {
        const RangeTextures range = {.lightmap = c.lightmap, .hookValue = c.lights};
        EXPECT_EQ(LightmapHookBit0(range), c.withoutFirst) << c.lights;
        EXPECT_EQ(LightmapHookBit1(range), c.withoutSecond) << c.lights;
    }
}
