#pragma once

// How the tiles of an atlas find their places on its pages. Needs no device.

#include <optional>
#include <span>

#include "engine/render/lightmap_atlas.h"

constexpr int solidLightmapCount = 8; // in front of the pages of InitLightmapAtlas

// Without tiles; so many pages are filled in turn.
LightmapAtlas BeginLightmapPlaces(int blockSize, int firstPage, int pages);

// A free place on the page whose turn it is, which is then taken. A full page is followed by one of
// its own. Nothing: there is no such size, no atlas, or no page left.
std::optional<LightmapTile> TakeLightmapPlace(LightmapAtlas& atlas, int cells);

// Whether further tiles of so many cells a side all find a place, in this order.
bool HaveRoomForTiles(const LightmapAtlas& atlas, std::span<const int> cells);
