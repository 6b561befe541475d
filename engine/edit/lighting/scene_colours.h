#pragma once

// The colours of a scene's light, and where daylight comes from.

#include "engine/edit/core/edit.h"

enum class SceneColour { Ambient, InteriorAmbient, Daylight, NewLights };

Vec3 ColourOf(Edit& edit, SceneColour which);
Outcome SetSceneColour(Edit& edit, SceneColour which, const Vec3& colour);

// Of the rays; of any length but 0.
Outcome SetDaylightVector(Edit& edit, const Vec3& direction);
// The eye of the 3D view looks along the rays.
Outcome LookAlongDaylight(Edit& edit);
