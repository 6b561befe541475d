#pragma once

// What is seen of objects, where they stand in the world: of an instance the mesh of its source, in
// the instance's own place.

#include <vector>

#include "engine/mesh/measures.h"
#include "engine/scene/object_ref.h"

struct SceneObjects;

// Its vertices, which count from the origin: one near them keeps them exact far from 0 0 0.
std::vector<Vec3> PointsInWorld(SceneObjects& scene, ObjectRef object, const Vec3& origin = {});
// Their box; see ObjectBounds for objects without vertices.
ObjectBounds BoundsInWorld(SceneObjects& scene, ObjectRef object, const Vec3& origin = {});

// The ball that holds them, for views of the object. It lies around the object's origin, or around
// the middle of its box where the origin is outside of that.
struct ShownBall {
    Vec3 centre;
    float radius = 0;
};
ShownBall BallAroundShown(SceneObjects& scene, ObjectRef object);
