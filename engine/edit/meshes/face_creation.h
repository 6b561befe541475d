#pragma once

// New faces between vertices that are there.

#include <array>

#include "engine/edit/core/edit.h"

// Adds a face to the current world object, with the texture of its last one. A negative number is a
// vertex of the second world object, -1 its first: the face gets a copy of it.
Outcome CreateFace(Edit& edit, const std::array<int, 3>& vertices);
