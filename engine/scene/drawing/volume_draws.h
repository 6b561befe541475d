#pragma once

// Draws of the volumes in the shadow of single objects, for the purpose ShadowVolume: the stencil
// counts them. Objects without a buffer for it throw none. All return whether one was drawn.

#include "engine/scene/drawing/scene_pass.h"

// With or without keys.
bool DrawAddedShadowVolume(ScenePass& pass, SceneRecord& scene, int object,
                           const ObjectFrame& frame);
// Of a world object with bones, or with keys.
bool DrawSkinnedShadowVolume(ScenePass& pass, SceneRecord& scene, int object,
                             const ObjectFrame& frame, ClonePose pose);
bool DrawKeyedShadowVolume(ScenePass& pass, SceneRecord& scene, int object,
                           const ObjectFrame& frame);

// For scripts that draw an added object somewhere else.
void DrawAddedShadowVolumeAt(DrawingState& state, SceneRecord& scene, int object, int light,
                             const Mat4& matrix);
