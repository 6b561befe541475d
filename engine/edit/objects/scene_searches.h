#pragma once

// Small questions about a scene that several commands ask.

#include "engine/math/vectors.h"

struct SceneRecord;

// Of equally near plants the first; 0 if there is none.
int FindNearestVegetal(const SceneRecord& scene, const Vec3& point);

// Where the child hangs on the added object, in that one's space; zeros if they aren't linked.
Vec3 GetLinkOffset(const SceneRecord& scene, int parent, int child);
