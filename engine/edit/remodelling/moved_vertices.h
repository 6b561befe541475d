#pragma once

// Moves all vertices of objects by a rule.

#include "engine/edit/core/edit.h"

// Along their normals, by up to the strength times a part of the object's size. The same command on
// the same objects always gives the same result.
Outcome RandomizeObjects(Edit& edit, float strength);

// All as far from the object's origin as the farthest. Outside a multiple selection.
Outcome NormalizeObject(Edit& edit);

// To places that 16 bits for each axis can tell apart, in all objects and keys, and deletes objects
// that have no vertices.
Outcome PackPositions(Edit& edit);
