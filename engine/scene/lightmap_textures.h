#pragma once

// A scene's baked light on its way to the lightmap tiles of the render device. Without a device
// these do nothing.

#include "engine/render/draw_selection.h"
#include "engine/scene/scene_record.h"

// Tiles 0 to 7, for faces without baked light of their own: ambient light, the same under water, a
// light direction, the second ambient light, and black.
constexpr int defaultLightmapCount = 8;

// Whether light is baked for a world object: it has faces, and neither bones nor keys. The object
// must exist.
bool IsLitWorldObject(const SceneObjects& scene, int object);

// Drops all tiles and makes the default ones.
void ResetDefaultLightmaps(SceneRecord& scene);
// Drops all tiles, before those of a project are read.
void ClearLightmapTiles(SceneRecord& scene);
// Gives the pending lightmaps of lit world objects the next free tiles, in the objects' order. They
// are gone afterwards. Figures, keyed and smooth objects have none.
void UploadPendingLightmapTiles(SceneRecord& scene);
// At the end of the program.
void ReleaseEffectsAndLightmaps(SceneRecord& scene);

// Callbacks of kind 0 while faces are drawn without the light of their first or second lamp, as a
// shadow falls on them. A range's hook value tells which of its three lamps its tile holds.
int LightmapHookBit0(const RangeTextures& range);
int LightmapHookBit1(const RangeTextures& range);
