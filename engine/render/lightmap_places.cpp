#include "engine/render/lightmap_places.h"

#include <algorithm>

#include "engine/mesh/lightmap_tiles.h"
#include "engine/render/textures.h"

namespace {

int CellsPerSide(const LightmapAtlas& atlas) {
    return lightmapPageSize / atlas.blockSize * 4;
}

void BeginPage(LightmapAtlas& atlas, int page) {
    atlas.pageCells.resize(textureTableSize);
    atlas.pageCells[page].resize(size_t{1} * CellsPerSide(atlas) * CellsPerSide(atlas));
}

} // namespace

LightmapAtlas BeginLightmapPlaces(int blockSize, int firstPage, int pages) {
    LightmapAtlas atlas;
    atlas.blockSize = std::clamp(blockSize, 1, lightmapPageSize);
    for (int i = 0; i < std::max(pages, 1); i++) {
        BeginPage(atlas, firstPage + i);
        atlas.rotationPages.push_back(firstPage + i);
    }
    return atlas;
}

std::optional<LightmapTile> TakeLightmapPlace(LightmapAtlas& atlas, int cells) {
    if (atlas.rotationPages.empty() || (cells != 1 && cells != 2 && cells != 4)) {
        return std::nullopt;
    }
    int& page = atlas.rotationPages[atlas.rotationIndex];
    const int side = CellsPerSide(atlas);
    int cell = FindFreeGridCell(atlas.pageCells[page], cells, cells, side);
    if (cell < 0) {
        const int next = page + static_cast<int>(atlas.rotationPages.size());
        if (next >= textureTableSize) {
            return std::nullopt;
        }
        page = next;
        BeginPage(atlas, page);
        cell = 0;
    }
    atlas.rotationIndex = (atlas.rotationIndex + 1) % static_cast<int>(atlas.rotationPages.size());

    const int column = cell % 65536;
    const int row = cell / 65536;
    for (int y = row; y < row + cells; y++) {
        std::fill_n(atlas.pageCells[page].begin() + y * side + column, cells, 1);
    }
    return LightmapTile{.page = page,
                        .blockColumn = column / 4,
                        .blockRow = row / 4,
                        .subColumn = column % 4,
                        .subRow = row % 4,
                        .cells = cells,
                        .pixels = {}};
}

bool HaveRoomForTiles(const LightmapAtlas& atlas, std::span<const int> cells) {
    LightmapAtlas places;
    places.blockSize = atlas.blockSize;
    places.pageCells = atlas.pageCells;
    places.rotationPages = atlas.rotationPages;
    places.rotationIndex = atlas.rotationIndex;
    return std::ranges::all_of(
        cells, [&](int size) { return TakeLightmapPlace(places, size).has_value(); });
}
