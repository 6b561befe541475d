#pragma once

struct Object3D;

// Whether a vertex of one object lies within 0.1 of a vertex of the other, by calculated positions.
// Both calcBox have to hold theirs.
bool ObjectsInContact(const Object3D& a, const Object3D& b);
