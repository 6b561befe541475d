#pragma once

// How precalculated light is divided into tiles.

#include <cstdint>
#include <span>

// Side of a tile in texels. Written by the thread that edits.
extern int lightmapTileSize; // 16

void SetLightmapTileSize(int n);

// The first free cell (0) of a square grid of bytes, at every so many columns and rows: its column
// plus 65536 times its row; -1: none.
int FindFreeGridCell(std::span<const uint8_t> grid, int stepX, int stepY, int size);
