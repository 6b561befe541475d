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

// ---- Volumes in the shadow of the sun that the caller has already stretched, so that many of them
// are one draw

struct SunVolume {
    Vec3 toSun;       // from the object's place to where its volume's rays begin
    float length = 0; // of the volume
};
SunVolume SunVolumeOf(const ScenePass& pass, const Object3D& mesh);
// Its vertices are in the world.
bool DrawSunVolumes(ScenePass& pass, VertexBuffer& buffer);
