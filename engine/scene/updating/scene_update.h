#pragma once

// Brings what is calculated of a scene up to date, after any edit and only for what changed.
//
// An edit sets `changed` of the meshes whose vertices, faces or keys it wrote. The rest is noticed:
// places, names, tags and statuses, objects that came or went, lamps, and buffers that were let go.
// The steps follow in this order, since each reads the ones before: lamps, tags, calculated
// vertices, boxes and neighbours, rooms and stored lights, buffers.
//
// Baked light is not computed anew: an object shows its precalculated copy while it has one.

#include <vector>

#include "engine/scene/object_ref.h"

struct SceneRecord;

// World objects can show the edges of a smoother version of themselves: their derivedMode is how
// smooth it is, or 0.
constexpr int fullSmoothPreview = 1, simpleSmoothPreview = 2;

struct SceneUpdate {
    std::vector<ObjectRef> measured; // they are new, or were moved or changed
    std::vector<ObjectRef> rebuilt;  // they got new buffers
    double normalsSeconds = 0;       // that full normals took; 0: none were computed
};

// On the device's thread. Clears `changed` of all objects.
SceneUpdate UpdateScene(SceneRecord& scene);

// All steps but the buffers, for who needs boxes and rooms at once. Returns what was measured.
std::vector<ObjectRef> UpdateSceneMeasures(SceneRecord& scene);

// The first step alone: the device gets the lamps whose `fixed` changed. False: there are none.
// Those of a secondary scene stay off the device.
bool ShowSceneLights(SceneRecord& scene);
