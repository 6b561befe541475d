#pragma once

// How a body answers what it touches.

#include "engine/physics/physics_world.h"

// Finds the contacts of one awake prop with others, planes and meshes, and turns them into forces
// for the next sub-step. Water and fluids pull at it too. Records the contacts in the worker.
void CollidePropJob(const PhysicsWorld& world, int prop, CollisionWorker& worker);
