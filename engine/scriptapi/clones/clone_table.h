#pragma once

// What the functions on clones share.

#include "engine/scene/object_ref.h"
#include "engine/scriptapi/arguments/scene_arguments.h"

struct Clone;
struct SceneRecord;

// From 0 to maximumClones. Clones beyond the count keep what they were, for when it grows again.
void SetCloneCount(SceneRecord& scene, int count);
// For a clone that was put aside: objects that it names may have gone meanwhile.
void ForgetMissingObjects(const SceneRecord& scene, Clone& clone);
// Those beyond the count too.
void ResetClones(SceneRecord& scene);

// No value: the clone is free, or its source is gone.
std::optional<ObjectRef> SourceRefOfClone(const SceneRecord& scene, const Clone& clone);
// 0 without a source.
float SourceRadius(SceneRecord& scene, const Clone& clone);
