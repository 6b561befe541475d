#pragma once

// Which names objects may have, and what some names mean.

#include <optional>
#include <string>

#include "engine/scene/object_ref.h"

struct SceneObjects;

// Names that are empty or garbled become "WORLD" or "ADDED". All that can be printed stay, so make
// no path of one without a check.
void SanitizeWorldObjectName(std::string& name);
void SanitizeAddedObjectName(std::string& name);

// Gives each object its navigation marker as collisionSource: the first added object named "NAV5"
// to world object 5, and the first "NAVADD5" to added object 5.
void LinkNavigationMarkers(SceneObjects& scene);
std::optional<ObjectRef> NavigationMarkerOf(const SceneObjects& scene, ObjectRef object);
