#pragma once

// The glow of the sun, over the finished picture.

#include "engine/scene/drawing/scene_pass.h"

void DrawDayLightToScreen(SceneRecord& scene);
// The same towards a place.
void DrawDayLightVectorGlow(SceneRecord& scene, const Vec3& place);
