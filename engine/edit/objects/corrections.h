#pragma once
// Repairs objects that came with a wrong side, axis or size.
#include "engine/edit/core/edit.h"

// The selected faces of a single object, if it has some; else all faces of the targets.
Outcome InvertNormals(Edit& edit);
Outcome SmoothNormals(Edit& edit);

// Negate one coordinate of the current world object, and leave the faces' order of corners.
Outcome InvertVertexCoordinate(Edit& edit, int axis);
Outcome InvertNormalCoordinate(Edit& edit, int axis);

// The current object gets these lengths, around its origin. A flat side stays flat.
Outcome SetDimensions(Edit& edit, float x, float z);

// In all skeletons with as many bones as the current one. The old name may have any letter case.
Outcome RenameBones(Edit& edit, std::string_view oldName, std::string_view newName);
