#pragma once

// The lamps that added objects carry (AttachedLight). They are drawn after the scene.

#include "engine/scene/drawing/scene_pass.h"

void DrawSceneLightList(DrawingState& state, SceneRecord& scene, bool castShadows);
// In a mirror, without shadows. Returns the device number behind that of the last lamp.
int DrawMirrorLightList(ScenePass& pass);

// How soft the shadows of scripts' own lamps are, in the effects that scripts loaded.
void SetDynamicLightFalloff(DrawingState& state, SceneRecord& scene, float fall);
