#pragma once

// The vertex buffers of world objects with baked light, made from their precalculated copies. The
// device's thread calls this; a scene without device gets none.

#include <span>

#include "engine/scene/scene_record.h"

// Also for copies that were loaded with a project. Objects without a copy keep what they have.
void BuildSmoothedDrawBuffers(SceneRecord& scene, int object);
// Fills those of many objects on all processors. Each number stands there once.
void BuildSmoothedDrawBuffers(SceneRecord& scene, std::span<const int> objects);
