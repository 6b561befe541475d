#pragma once

// Which names objects may have, and what some names mean.

#include <string>

#include "engine/scene/scene_objects.h"

// A name has up to 47 letters, digits, blanks, '-' and '_'. Any other becomes "WORLD" or "ADDED".
void SanitizeWorldObjectName(std::string& name);
void SanitizeAddedObjectName(std::string& name);

// Gives each object its navigation marker as collisionSource: the first added object named "NAV5"
// to world object 5, and the first "NAVADD5" to added object 5.
void LinkNavigationMarkers(SceneObjects& scene);
