#pragma once

// Precalculated light: small squares, the tiles, packed into pages, which are textures of the
// device's lightmap table. A page is divided into blocks of lightmapTileSize pixels a side
// (engine/mesh/lightmap_tiles.h), and these into 4 x 4 cells; a tile takes 1, 2 or 4 cells a side.

#include <cstdint>
#include <span>
#include <vector>

#include "engine/math/vectors.h"
#include "platform/gpu/gpu.h"

struct RenderDevice;

constexpr int lightmapPageSize = 128; // pixels a side

struct LightmapTile {
    int page = 0;
    int blockColumn = 0; // of four cells
    int blockRow = 0;
    int subColumn = 0; // cells within the block
    int subRow = 0;
    int cells = 4;               // a side
    std::vector<uint8_t> pixels; // a copy, RGBA; may be missing
};

// The device's share.
struct LightmapAtlas {
    std::vector<LightmapTile> tiles;             // the first one is reserved
    int blockSize = 16;                          // lightmapTileSize when the atlas was begun
    std::vector<std::vector<uint8_t>> pageCells; // by page: 1 where a cell is taken; empty: no page
    std::vector<int> rotationPages;              // pages that are being filled, in turn
    int rotationIndex = 0;                       // of the next tile's page among these
};

// Begin a new atlas in place of the old one. The first lightmaps are of one colour each; pages come
// after them. The second form is for projects that are being loaded.
void InitLightmapAtlas(RenderDevice& device, const Vec3& a, const Vec3& b, const Vec3& c);
void InitLightmapAtlasLoaded(RenderDevice& device, const Vec3& color);

// Returns the tile's number; -1: there is no such size, no atlas, or no page left.
int AllocLightmapTile(RenderDevice& device, int cells);
int AllocLightmapTileDefault(RenderDevice& device);

// Pixels of the whole tile; fewer are ignored. The tile keeps a copy while the device's
// cachedTileCopies is not 0.
void UploadLightmapTile(RenderDevice& device, int tile, std::span<const uint8_t> rgba);
void UploadLightmapTileRGB(RenderDevice& device, int tile, std::span<const uint8_t> rgb);

// Null: there is no such tile.
const LightmapTile* GetLightmapTile(const RenderDevice& device, int tile);
// The pixels of its page that the tile covers.
GpuRect LightmapTileArea(const LightmapAtlas& atlas, const LightmapTile& tile);

void FreeLightmapTileCopies(RenderDevice& device);
// The tiles, their pages and the lightmap table's textures.
void FreeLightmapTiles(RenderDevice& device);
