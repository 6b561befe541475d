#pragma once

// Gives whole parts of a mesh to the bones of its set: from selected faces outwards, or from the
// surface that has bones to one that was added.

#include "engine/animation/skeleton.h"

struct Object3D;

// The selected faces go to the first bone. From there the others follow the bones outwards, and
// what they don't reach goes to the nearest bone.
void AttributeFacesToBones(Object3D& object, Skeleton& bones);

// Adds a copy of another object at its place in the world. Each of its parts follows the nearest
// surface. False: there is no surface with bones.
bool AttachSpouseToBonesObject(Object3D& object, const Skeleton& bones, const Object3D& other);
