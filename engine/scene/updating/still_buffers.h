#pragma once

// The buffers of world objects without bones and keys: of their precalculated copies while the
// scene has its baked light, else of the objects, which the lamps then light as they stand.

#include <vector>

#include "engine/scene/object_ref.h"

struct SceneRecord;

// Makes those that are missing or out of date, on all processors, and returns their objects.
std::vector<ObjectRef> UpdateStillBuffers(SceneRecord& scene);

// The same for all that the scene is drawn from: these, and the buffers of other objects.
std::vector<ObjectRef> UpdateDrawBuffers(SceneRecord& scene);

// Those that the scene has taken over from another one count as made of its copies of the objects.
void AcceptStillBuffers(SceneRecord& scene);

// The object shows the edges between its faces until it changes.
void FlattenStillBuffer(SceneRecord& scene, int object);
