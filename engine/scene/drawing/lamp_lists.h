#pragma once

// The lamps that added objects carry (AttachedLight). They are drawn after the scene. Where there
// is glass, in two steps, so that they light what stands behind it, too:
//
//     std::vector<DrawnLamp> lamps;
//     frame.drawBeforeGlass = [&] {
//         lamps = DrawSceneLightList(state, scene, true, FaceGroups::Opaque);
//     };
//     DrawScene(state, scene, frame);
//     DrawLampsOnGlass(state, scene, lamps);

#include <span>
#include <vector>

#include "engine/scene/drawing/light_passes.h"

struct DrawnLamp {
    PassLight light;
    LightPassOptions options;
};

// Scripts run for each lamp. Returns the lamps as these have left them.
std::vector<DrawnLamp> DrawSceneLightList(DrawingState& state, SceneRecord& scene, bool castShadows,
                                          FaceGroups faces = FaceGroups::All);
void DrawLampsOnGlass(DrawingState& state, SceneRecord& scene, std::span<const DrawnLamp> lamps);
// In a mirror, without shadows. Returns the device number behind that of the last lamp.
int DrawMirrorLightList(ScenePass& pass);

// How soft the shadows of scripts' own lamps are, in the effects that scripts loaded.
void SetDynamicLightFalloff(DrawingState& state, SceneRecord& scene, float fall);
