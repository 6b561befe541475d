#pragma once

// Does daylight reach a point? Quick enough to ask for each object and clone in a frame. For a
// segment against a face see engine/mesh/ray_tests.h.

#include "engine/math/vectors.h"

struct SceneRecord;

// Outside the shadows of the world and of plants that stand near. Before the shadow volumes are
// built (light_shadows.h), all points are.
bool IsPointInOpenSpace(const SceneRecord& scene, const Vec3& point);

// After plants got their shadow maps: only those near the point are asked then.
void IndexPlantShadows(SceneRecord& scene);

// By the plant's shadow map, which covers halfSize to each side of its middle. Plants without a map
// throw no shadow.
bool IsPointInVegetalShadow(const SceneRecord& scene, int vegetal, const Vec3& point,
                            float halfSize);
// By its whole box.
bool SegmentCrossesVegetalBox(const SceneRecord& scene, int vegetal, const Vec3& point);
