#pragma once

// The tiles of a scene's baked light. The scene holds them in `lightmaps`, and these functions keep
// the atlas of the render device the same. A scene without a device makes none.

#include <cstdint>
#include <span>
#include <vector>

#include "engine/render/draw_selection.h"

struct SceneObjects;
struct SceneRecord;

// Tiles 0 to 7, for faces without baked light of their own: ambient light, the same under water, a
// light direction, the second ambient light, and black.
constexpr int defaultLightmapCount = 8;
constexpr int allLights = 7; // in the tags of faces: a bit for each of an object's first three

// Whether light is baked for a world object: it has faces, and neither bones nor keys. The object
// must exist.
bool IsLitWorldObject(const SceneObjects& scene, int object);

// A tile as the scene holds it.
std::vector<uint8_t> RgbOfLightmap(std::span<const uint8_t> rgba);

// The size of a whole tile at which tiles of so many cells a side all find room beside the default
// ones: this one, or the largest of its halves.
int FittingLightmapSize(int size, std::span<const int> cells);

// Drops all tiles and makes the default ones.
void ResetDefaultLightmaps(SceneRecord& scene);
// Gives the device all tiles anew, after the scene got others as a whole.
void ShowLightmapTiles(SceneRecord& scene);
// Gives the pending lightmaps of lit world objects the next free tiles, in the objects' order. They
// are gone afterwards. Figures, keyed and smooth objects have none.
void UploadPendingLightmapTiles(SceneRecord& scene);

// Callbacks of kind 0 while faces are drawn without the light of their first or second lamp, as a
// shadow falls on them. A range's hook value tells which of its three lamps its tile holds.
int LightmapHookBit0(const RangeTextures& range);
int LightmapHookBit1(const RangeTextures& range);
