#pragma once

// Small questions about a scene that several commands ask.

#include "engine/math/vectors.h"

struct SceneRecord;

// Of equally near plants the first; 0 if there is none.
int FindNearestVegetal(const SceneRecord& scene, const Vec3& point);
