#pragma once

// Plants, and objects in the place of plants and lamps.

#include "engine/edit/core/edit.h"

struct VegetalParams;

// Where the current plant, or else the current object, stands.
Outcome AddPlant(Edit& edit, const VegetalParams& params);

// Each plant of the scene becomes an added object: a marker, or its meshes.
Outcome ReplaceVegetals(Edit& edit, bool byMeshes);
// Each lamp becomes a marker whose text shines as it did.
Outcome ReplaceLights(Edit& edit);
