#include "engine/render/lightmap_atlas.h"

#include <gtest/gtest.h>

#include <set>

#include "engine/mesh/lightmap_tiles.h"
#include "engine/render/render_device.h"
#include "platform/gpu/recording_gpu.h"

namespace {

using Place = std::array<int, 3>; // page, block column, block row

class Lightmaps : public ::testing::Test {
protected:
    Lightmaps() { device.gpu = std::make_unique<RecordingGpuDevice>(); }

    void Begin(int rotation) {
        SetRenderState(device, renderLightmapRotation, rotation);
        InitLightmapAtlas(device, {0.5f, 0.5f, 0}, {2, -1, 0}, {0, 0, 1});
    }

    Place PlaceOf(int tile) {
        const LightmapTile* found = GetLightmapTile(device, tile);
        return found != nullptr ? Place{found->page, found->blockColumn, found->blockRow}
                                : Place{-1};
    }

    std::array<int, 4> PixelAt(int page, int x, int y) {
        const TextureSlot* slot = GetTextureSlot(*device.lightmaps, page);
        if (slot == nullptr) {
            return {-1};
        }
        const auto& texture = static_cast<const RecordedTexture&>(*slot->texture);
        const uint8_t* pixel = &texture.pixels[0][4 * (y * texture.width + x)];
        return {pixel[0], pixel[1], pixel[2], pixel[3]};
    }

    RenderDevice device;
};

} // namespace

TEST_F(Lightmaps, TilesTakeTurnsOnPages) {
    Begin(8);
    for (int tile = 1; tile <= 512; tile++) {
        ASSERT_EQ(AllocLightmapTileDefault(device), tile);
    }
    EXPECT_EQ(PlaceOf(0), (Place{8, 0, 0}));
    EXPECT_EQ(PlaceOf(1), (Place{9, 0, 0}));
    EXPECT_EQ(PlaceOf(8), (Place{8, 1, 0}));
    EXPECT_EQ(PlaceOf(511), (Place{15, 7, 7}));
    EXPECT_EQ(PlaceOf(512), (Place{16, 0, 0})); // page 8 is full

    // One page after the other, wherever they begin.
    Begin(1);
    for (int tile = 1; tile <= 64; tile++) {
        AllocLightmapTileDefault(device);
    }
    EXPECT_EQ(PlaceOf(63), (Place{8, 7, 7}));
    EXPECT_EQ(PlaceOf(64), (Place{9, 0, 0}));
    InitLightmapAtlasLoaded(device, {1, 1, 1});
    EXPECT_EQ(PlaceOf(0), (Place{1, 0, 0}));
    EXPECT_EQ(PlaceOf(1), (Place{-1}));
}

// Tiles of all sizes share pages and never overlap, also when blocks don't fill a page.
TEST_F(Lightmaps, TilesNeverOverlap) {
    for (const int size : {16, 4, 24, 128}) {
        const ScopedValue<int> tileSize(lightmapTileSize, size);
        Begin(2);
        std::set<std::array<int, 3>> taken;
        for (int i = 0; i < 300; i++) {
            constexpr int sizes[] = {4, 1, 2, 2, 1, 1, 1, 4};
            const int tile = i == 0 ? 0 : AllocLightmapTile(device, sizes[i % 8]);
            ASSERT_EQ(tile, i);
            const LightmapTile& found = *GetLightmapTile(device, tile);
            const GpuRect area = LightmapTileArea(device.lightmapAtlas, found);
            ASSERT_LE(area.x + area.width, lightmapPageSize);
            ASSERT_LE(area.y + area.height, lightmapPageSize);
            for (int pixel = 0; pixel < area.width * area.height; pixel++) {
                ASSERT_TRUE(taken
                                .insert({found.page, area.x + pixel % area.width,
                                         area.y + pixel / area.width})
                                .second);
            }
        }
    }
}

TEST_F(Lightmaps, PixelsReachThePage) {
    Begin(1);
    EXPECT_EQ(PixelAt(0, 15, 15), (std::array{127, 127, 0, 255}));
    EXPECT_EQ(PixelAt(1, 0, 0), (std::array{255, 0, 0, 255}));
    EXPECT_EQ(PixelAt(2, 0, 0), (std::array{255, 255, 255, 255}));
    EXPECT_EQ(PixelAt(3, 0, 0), (std::array{0, 0, 255, 255}));

    AllocLightmapTile(device, 1);
    const int tile = AllocLightmapTile(device, 2); // beside the small one, at cell (6, 0)
    UploadLightmapTileRGB(device, tile, std::vector<uint8_t>(3 * 64, 7));
    EXPECT_EQ(PixelAt(8, 23, 0), (std::array{0, 0, 0, 0}));
    EXPECT_EQ(PixelAt(8, 24, 0), (std::array{7, 7, 7, 255}));
    EXPECT_EQ(PixelAt(8, 31, 7), (std::array{7, 7, 7, 255}));
    EXPECT_EQ(PixelAt(8, 24, 8), (std::array{0, 0, 0, 0}));
    EXPECT_EQ(GetLightmapTile(device, tile)->pixels.size(), 256u);
    UploadLightmapTile(device, tile, std::vector<uint8_t>(255, 9)); // too few
    EXPECT_EQ(PixelAt(8, 24, 0), (std::array{7, 7, 7, 255}));

    SetRenderState(device, renderTileCopies, 0x57);
    FreeLightmapTileCopies(device);
    UploadLightmapTile(device, tile, std::vector<uint8_t>(256, 9));
    EXPECT_EQ(PixelAt(8, 24, 0), (std::array{9, 9, 9, 255}));
    EXPECT_TRUE(GetLightmapTile(device, tile)->pixels.empty());
}

TEST_F(Lightmaps, NoAtlasNoTile) {
    EXPECT_EQ(AllocLightmapTileDefault(device), -1);
    Begin(1);
    EXPECT_EQ(AllocLightmapTile(device, 3), -1);
    const ScopedValue<int> tileSize(lightmapTileSize, lightmapPageSize); // a page for each tile
    Begin(15);
    int tiles = 1;
    while (AllocLightmapTileDefault(device) >= 0) {
        tiles++;
    }
    EXPECT_GT(tiles, 4000);
    EXPECT_LE(tiles, textureTableSize - 8);
    FreeLightmapTiles(device);
    EXPECT_EQ(AllocLightmapTileDefault(device), -1);
    EXPECT_EQ(GetTextureSlot(*device.lightmaps, 8), nullptr);
}
