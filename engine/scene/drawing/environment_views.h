#pragma once

// Small pictures of the surroundings of a point, which reflecting objects show.

#include "engine/scene/drawing/scene_pass.h"

// Into the current target, with the rooms that are at most so many steps away.
void DrawEnvironmentView(DrawingState& state, SceneRecord& scene, const Vec3& lookAt,
                         const Vec3& eye, int depth);
// Into the scene's envMapTarget, as the object sees it. The device is as before.
void DrawAddedObjectEnvironment(ScenePass& pass, SceneRecord& scene, int object);
