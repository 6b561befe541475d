#pragma once

// The shapes that an object keeps beside its present one.

#include "engine/mesh/object3d.h"

// The vertices take the positions and normals of this key, which exists.
void ApplyAnimationKey(Object3D& object, int key);
