#include "engine/render/lightmap_atlas.h"

#include <algorithm>
#include <array>

#include "engine/mesh/lightmap_tiles.h"
#include "engine/render/lightmap_places.h"
#include "engine/render/render_device.h"
#include "platform/basics/convert.h"
#include "platform/basics/free_memory.h"

namespace {

constexpr int solidLightmapSize = 16;

void CreateSolidLightmap(RenderDevice& device, int lightmap, const Vec3& color) {
    const std::array<uint8_t, 4> pixel = {
        static_cast<uint8_t>(TruncateToRange(color.x * 255, 0, 255)),
        static_cast<uint8_t>(TruncateToRange(color.y * 255, 0, 255)),
        static_cast<uint8_t>(TruncateToRange(color.z * 255, 0, 255)), 255};
    CreateTextureSlot(device, *device.lightmaps, lightmap, solidLightmapSize, solidLightmapSize,
                      pixel, 1, 1, 0);
}

void CreatePageTexture(RenderDevice& device, int page) {
    const std::vector<uint8_t> black(size_t{4} * lightmapPageSize * lightmapPageSize);
    CreateTextureSlot(device, *device.lightmaps, page, lightmapPageSize, lightmapPageSize, black,
                      lightmapPageSize, lightmapPageSize, 0);
}

// Begins the pages that are filled in turn, and makes the reserved tile.
void BeginPages(RenderDevice& device, int firstPage) {
    device.lightmapAtlas = BeginLightmapPlaces(lightmapTileSize, firstPage,
                                               GetRenderState(device, cachedLightmapRotation));
    AllocLightmapTileDefault(device);
}

} // namespace

void InitLightmapAtlas(RenderDevice& device, const Vec3& a, const Vec3& b, const Vec3& c) {
    constexpr Vec3 white = {1, 1, 1};
    const std::array<Vec3, solidLightmapCount> colors = {a,     b,     white, c,
                                                         white, white, white, white};
    FreeLightmapTiles(device);
    int lightmap = 0;
    for (const Vec3& color : colors) {
        CreateSolidLightmap(device, lightmap++, color);
    }
    BeginPages(device, lightmap);
}

void InitLightmapAtlasLoaded(RenderDevice& device, const Vec3& color) {
    FreeLightmapTiles(device);
    CreateSolidLightmap(device, 0, color);
    BeginPages(device, 1);
}

int AllocLightmapTile(RenderDevice& device, int cells) {
    LightmapAtlas& atlas = device.lightmapAtlas;
    const std::optional<LightmapTile> tile = TakeLightmapPlace(atlas, cells);
    if (!tile) {
        return -1;
    }
    if (GetTextureSlot(*device.lightmaps, tile->page) == nullptr) {
        CreatePageTexture(device, tile->page);
    }
    atlas.tiles.push_back(*tile);
    return static_cast<int>(atlas.tiles.size()) - 1;
}

int AllocLightmapTileDefault(RenderDevice& device) {
    return AllocLightmapTile(device, 4);
}

void UploadLightmapTile(RenderDevice& device, int tile, std::span<const uint8_t> rgba) {
    if (GetLightmapTile(device, tile) == nullptr) {
        return;
    }
    LightmapTile& changed = device.lightmapAtlas.tiles[tile];
    const GpuRect area = LightmapTileArea(device.lightmapAtlas, changed);
    const size_t size = size_t{4} * area.width * area.height;
    if (rgba.size() < size) {
        return;
    }
    std::vector<uint8_t> pixels(rgba.begin(), rgba.begin() + size);
    if (GetRenderState(device, cachedTileCopies) != 0) {
        changed.pixels = pixels;
    }
    for (size_t i = 3; i < size; i += 4) {
        pixels[i] = 255; // pages are opaque
    }
    UpdateTextureRectRGBA(device, *device.lightmaps, changed.page, area.x, area.y, area.width,
                          area.height, pixels);
}

void UploadLightmapTileRGB(RenderDevice& device, int tile, std::span<const uint8_t> rgb) {
    std::vector<uint8_t> rgba;
    rgba.reserve(rgb.size() / 3 * 4);
    for (size_t i = 0; i + 3 <= rgb.size(); i += 3) {
        rgba.insert(rgba.end(), {rgb[i], rgb[i + 1], rgb[i + 2], 255});
    }
    UploadLightmapTile(device, tile, rgba);
}

const LightmapTile* GetLightmapTile(const RenderDevice& device, int tile) {
    const std::vector<LightmapTile>& tiles = device.lightmapAtlas.tiles;
    return tile >= 0 && static_cast<size_t>(tile) < tiles.size() ? &tiles[tile] : nullptr;
}

GpuRect LightmapTileArea(const LightmapAtlas& atlas, const LightmapTile& tile) {
    const int size = atlas.blockSize;
    const int side = size * tile.cells / 4;
    return {size * tile.blockColumn + size * tile.subColumn / 4,
            size * tile.blockRow + size * tile.subRow / 4, side, side};
}

void FreeLightmapTileCopies(RenderDevice& device) {
    for (LightmapTile& tile : device.lightmapAtlas.tiles) {
        FreeMemory(tile.pixels);
    }
}

void FreeLightmapTiles(RenderDevice& device) {
    device.lightmapAtlas = {};
    device.lightmaps->slots.clear();
}
