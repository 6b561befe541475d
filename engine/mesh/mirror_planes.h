#pragma once

// The planes of mirrors and water, which lie in the world. What moves objects takes them along.

#include "engine/math/vectors.h"

struct Object3D;

// Whether a mirroring face of the object lies in the plane.
bool MirrorsInPlane(const Object3D& object, const Vec4& plane);
// Whether the object shows the reflection in one of its planes, also after a script has moved it.
// Where planesRole doesn't tell, its faces do: all that is near water has its level plane, but
// panes there have few mirroring faces, by their area, that run along it. Outside, only water
// mirrors.
bool IsMirror(const Object3D& object, bool isOutside);
// After faces have gone or become mirrors: forgets a planesRole that they belie, so that they tell.
void CheckPlanesRole(Object3D& object);
// Where the points of the plane come to lie. The motion has an inverse.
Vec4 MovedPlane(const Vec4& plane, const Mat4& motion);
void MovePlanes(Object3D& object, const Mat4& motion);
