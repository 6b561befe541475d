#pragma once

// Draws of the world: rooms, solid masses, ground and water. Figures are no part of it (see
// object_draws.h), nor are point clouds.

#include "engine/scene/drawing/scene_pass.h"

// For every purpose of a pass. With baked light the object is drawn as it is in place of the light
// that is everywhere, and where its lamp is hidden, it is drawn again without that lamp's share.
// Returns whether something was drawn.
bool DrawWorldObject(ScenePass& pass, SceneRecord& scene, int object);

// Mirrors outside with transparent faces.
bool IsWaterSurface(const SceneRecord& scene, int object);
