#pragma once

#include "engine/edit/core/edit.h"
#include "engine/runtime/formulas/equation_surface.h"

// The surface as a new world object.
Outcome CreateEquationSurface(Edit& edit, const EquationSurface& surface);
