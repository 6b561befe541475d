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

// The ball that holds them, for views of the object. It lies around the object's origin, or around
// the middle of its box where the origin is outside of that.
struct ShownBall {
    Vec3 centre;
    float radius = 0;
};
ShownBall BallAroundShown(SceneObjects& scene, ObjectRef object);
