#pragma once

// The buffers of world objects without bones and keys: of their precalculated copies while the
// scene has its baked light, else of the objects, which the lamps then light as they stand.

#include <vector>

#include "engine/scene/scene_record.h"

// Makes those that are missing or out of date, on all processors, and returns their objects.
std::vector<ObjectRef> UpdateStillBuffers(SceneRecord& scene);
