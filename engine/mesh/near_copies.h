#pragma once

// Copies that are worked on together count from a point near them: far from the world's origin, as
// at the coordinates of a map, numbers are rounded to half a unit.

#include "engine/mesh/transforms.h"

// The position of the object, from which the copies shall count.
Vec3 PointNear(const Object3D& object);
// Takes the point off the copy's position.
void StandAbout(Object3D& copy, const Vec3& point);
// For what was made of such copies, in their common space. It gets the origin that `center` gives
// it, CenterObjectOnBounds or CenterObjectOnCentroid, and stands in the world without a rotation.
void PutBack(Object3D& made, const Vec3& point, decltype(CenterObjectOnBounds)& center);
