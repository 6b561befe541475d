#pragma once

// Scripts put objects to sleep that they don't need for a while; see engine/mesh/object_swap.h. A
// job is done when it returns, so no frame ever meets half an object.

struct SceneRecord;

enum class PackJob { AwakeAdded = 1, PackAdded, SleepAdded, AwakeWorld, PackWorld, SleepWorld };

// Objects that don't exist, or have no faces, are ignored.
void RunObjectPackJob(SceneRecord& scene, int object, PackJob job);

// On all cores.
void AwakeAllObjects(SceneRecord& scene);
