#pragma once

// Contacts between the faces of two bodies. See pair_contacts.h for a and b.

#include "engine/physics/physics_world.h"

bool CollideExactMeshes(const PhysicsWorld& world, int a, int b, CollisionMode mode,
                        CollisionWorker& worker);
