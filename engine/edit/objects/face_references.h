#pragma once
// The reference value of faces, which lets light through them or makes them mirrors, and the planes
// of mirrors.
#include "engine/edit/core/edit.h"

// All faces of both tables that have this texture get the value 1.
Outcome SetTextureReferences(Edit& edit, int texture);
Outcome ResetFaceReferences(Edit& edit); // of all targets

// The targets among the world objects are no mirrors any more.
Outcome ResetReflectionPlanes(Edit& edit);

// No face keeps its reference value, and every vertex gets white; skinned ones have no colour. Of
// the current object, or of the whole edited table.
Outcome ResetFacesAndColours(Edit& edit, bool wholeTable);
