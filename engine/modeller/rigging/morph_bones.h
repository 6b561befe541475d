#pragma once

// Bones for an object that vertex keys move: each part that keeps its shape in all keys gets one.

#include <memory>

#include "engine/animation/skeleton.h"
#include "platform/jobs/jobs.h"

struct Object3D;

// At most 18 bones; the root drives no vertex. The object keeps its keys. Null: it has no keys or
// vertices, or the work was cancelled.
std::unique_ptr<Skeleton> ConvertMorphToBones(Object3D& object, JobControl* control = nullptr);
