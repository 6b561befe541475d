#pragma once

// Baked light: a world object is divided into flat patches, each of which gets eight small pictures
// of the light on it (LightmapSet). What an object gets is put together beside the scene, which
// other threads may go on reading.
//
//     LitObject lit = DivideIntoPatches(scene, room);
//     int nextTile = defaultLightmapCount;
//     ReserveLightmapTiles(lit, nextTile);
//     if (BakeLightmaps(scene, {&lit, 1}, {&control})) {
//         KeepLitObject(scene, lit);
//         UploadPendingLightmapTiles(scene);
//     }
//
// Calculated vertices, light lists and shadow volumes (light_shadows.h) come first.

#include <memory>
#include <span>
#include <vector>

#include "engine/mesh/object3d.h"
#include "engine/modeller/mapping/region_mapping.h"
#include "engine/scene/baking/job_part.h"
#include "engine/scene/scene_objects.h"

struct SceneRecord;

struct LitObject {
    int object = -1; // its number in the scene
    // A copy whose patches share no vertices. Its faces name their tiles, and their patch, from 1,
    // in the tag.
    std::unique_ptr<Object3D> mesh;
    std::vector<RegionFrame> patches;   // the first is empty
    std::vector<LightmapSet> lightmaps; // of patch 1 and on
};

// Smooth objects, and those without faces, have no patches.
LitObject DivideIntoPatches(const SceneRecord& scene, int object);

// How many cells a side each tile of the objects takes.
std::vector<int> CellsOfTiles(std::span<const LitObject> objects);

// Gives the patches the next tiles.
void ReserveLightmapTiles(LitObject& lit, int& nextTile);

// Computes the lightmaps, patch by patch, on all processors; how many there are makes no
// difference. False: cancelled.
[[nodiscard]] bool BakeLightmaps(const SceneRecord& scene, std::span<LitObject> objects,
                                 const JobPart& part = {});

// Puts vertices, faces and lightmaps into the scene, where they wait for their upload.
void KeepLitObject(SceneRecord& scene, LitObject& lit);

// All of this for one object. Other objects keep their light. False: its tiles find no room, and it
// keeps its light, too. Those that it had before stay taken until the whole scene is baked anew.
bool PrecalcWorldLighting(SceneRecord& scene, int object);
