#pragma once

// The lamps that added objects carry (AttachedLight). They are drawn after the scene. Where there
// is glass, before it, so that they light what stands behind it, too; the frame then lights the
// glass:
//
//     frame.drawBeforeGlass = [&] {
//         return DrawSceneLightList(state, scene, true, FaceGroups::Opaque);
//     };
//     DrawScene(state, scene, frame);

#include <vector>

#include "engine/scene/drawing/light_passes.h"

// Scripts run for each lamp. Returns the lamps as these have left them.
std::vector<DrawnLamp> DrawSceneLightList(DrawingState& state, SceneRecord& scene, bool castShadows,
                                          FaceGroups faces = FaceGroups::All);
// In a mirror, without shadows. Returns the device number behind that of the last lamp.
int DrawMirrorLightList(ScenePass& pass);

// How soft the shadows of scripts' own lamps are, in the effects that scripts loaded.
void SetDynamicLightFalloff(DrawingState& state, SceneRecord& scene, float fall);
