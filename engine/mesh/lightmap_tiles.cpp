#include "engine/mesh/lightmap_tiles.h"

#include <cassert>

int lightmapTileSize = 16;

void SetLightmapTileSize(int n) {
    assert(n > 0);
    lightmapTileSize = n;
}

int FindFreeGridCell(std::span<const uint8_t> grid, int stepX, int stepY, int size) {
    assert(stepX > 0 && stepY > 0 && grid.size() >= static_cast<size_t>(size) * size);
    for (int y = 0; y < size; y += stepY) {
        for (int x = 0; x < size; x += stepX) {
            if (grid[y * size + x] == 0) {
                return x + y * 65536;
            }
        }
    }
    return -1;
}
