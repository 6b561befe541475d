#pragma once

// Bends the current world object along the shape path.

#include "engine/edit/core/edit.h"

// Axis 0 to 2: x, y, z of the object lies along the path.
Outcome WarpWithShaper(Edit& edit, int axis);
