#pragma once

// Rings by which the editor shows joints.

#include "engine/scene/scene_record.h"

// Around a point of the current world matrix. The offset moves it towards the eye.
void DrawScreenCircle(SceneRecord& scene, const Vec3& point, float radius, float red, float green,
                      float blue, float depthOffset);
