#pragma once

// Glows: flat discs of light that show where the sun or a lamp is. What stands before them hides
// them.

#include "engine/scene/drawing/scene_pass.h"

// Over the finished picture, the brighter the straighter the camera looks towards the sun.
void DrawDayLightToScreen(SceneRecord& scene);
// The same towards a place.
void DrawDayLightVectorGlow(SceneRecord& scene, const Vec3& place);

struct Glow {
    Vec3 place;
    float size = 1;        // of its half side, as a length in the world
    float depthOffset = 0; // towards the eye
    Vec3 color = {1, 1, 1};
    float alpha = 1;
};
// With the device's view, mirrors included. Behind the eye there is none.
void DrawGlow(RenderDevice& device, const Glow& glow);
void SetGlowStates(RenderDevice& device);
