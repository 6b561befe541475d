#pragma once

// What is seen of objects, where they stand in the world: of an instance the mesh of its source, in
// the instance's own place.

#include <vector>

#include "engine/mesh/measures.h"
#include "engine/scene/object_ref.h"

struct SceneObjects;

// Its vertices.
std::vector<Vec3> PointsInWorld(SceneObjects& scene, ObjectRef object);
// Their box; see ObjectBounds for objects without vertices.
ObjectBounds BoundsInWorld(SceneObjects& scene, ObjectRef object);
