#pragma once

#include "engine/scene/object_ref.h"

struct Object3D;
struct SceneRecord;

// For what is made of a figure's mesh and is none itself: the copy takes the shape of its pose, and
// loses the bones. Copies of other objects stay as they are.
void TakePoseOf(SceneRecord& scene, ObjectRef object, Object3D& copy);
