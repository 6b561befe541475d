#pragma once

// Whether two props touch. A and b are their numbers in the world. Contact points are about a:
// their normals push it away from b.

#include "engine/physics/physics_world.h"

// Picks the test for the two shapes; there is one for each pair of sphere, box and mesh.
bool DispatchCollisionPair(const PhysicsWorld& world, int a, int b, CollisionMode mode,
                           CollisionWorker& worker);
bool CollideSphereSphere(const PhysicsWorld& world, int a, int b, CollisionMode mode,
                         CollisionWorker& worker);
