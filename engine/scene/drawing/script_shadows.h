#pragma once

// Shadows for scripts that draw the lit objects themselves, with scriptLight of the DrawingState.

#include "engine/scene/drawing/scene_pass.h"

struct ScriptShadowOptions {
    bool castShadows = true;
    int details = 0; // 0 small maps, 1 medium, 2 large
};

// Builds the shadows of a lamp, or of a sun of its own. The device is ready for draws with that
// light. Returns whether something throws a shadow.
bool RenderPointLightShadows(DrawingState& state, SceneRecord& scene, int light,
                             const ScriptShadowOptions& options);
bool RenderDirectionalLightShadows(DrawingState& state, SceneRecord& scene, const Vec3& direction,
                                   const Vec3& color, const ScriptShadowOptions& options);
