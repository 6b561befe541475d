#pragma once

// What baking light leaves to be drawn over the finished world.

#include "engine/scene/drawing/scene_pass.h"

void DrawVegetalShadows(DrawingState& state, SceneRecord& scene);
void DrawWorldPrecalcOverlays(DrawingState& state, SceneRecord& scene); // light of emitters
