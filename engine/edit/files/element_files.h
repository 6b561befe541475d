#pragma once

// Ready-made objects, each from a mesh file of the system's own format.

#include "engine/edit/core/edit.h"

// The file's first object becomes a plain world object, placed and bevelled like a primitive, and
// the current one. Up is +y in such a file.
Outcome CreateElement(Edit& edit, const std::string& path);
