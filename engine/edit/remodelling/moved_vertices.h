#pragma once

// Moves all vertices of objects by a rule.

#include "engine/edit/core/edit.h"
#include "engine/image/image_buffer.h"

// Along their normals, by up to the strength times a part of the object's size. The same command on
// the same objects always gives the same result.
Outcome RandomizeObjects(Edit& edit, float strength);

// All as far from the object's origin as the farthest. Outside a multiple selection.
Outcome NormalizeObject(Edit& edit);
// The farthest come as close to its origin as the closest are, and the other way round; the faces
// look the other way.
Outcome InvertRadii(Edit& edit);

// To places that 16 bits for each axis can tell apart, in all objects and keys, and deletes objects
// that have no vertices.
Outcome PackPositions(Edit& edit);

// Moves the vertices of the current object along their normals by a grey picture that lies on its
// map: by half of the strength where it is white, and as much inwards where it is black.
Outcome RaiseByPicture(Edit& edit, const ImageBuffer& heights, float strength);
