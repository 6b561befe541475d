#pragma once

// Endless planes that bodies bounce on or swim in. Bodies belong on the side of the normal.

#include "engine/physics/physics_world.h"

// False: the normal (a, b, c) has no length.
[[nodiscard]] bool AddPlaneToWorld(PhysicsWorld& world, float a, float b, float c, float d,
                                   float restitution, float friction);
[[nodiscard]] bool AddWaterPlaneToWorld(PhysicsWorld& world, float a, float b, float c, float d,
                                        float viscosity, float friction);

bool CollidePropWithPlane(const PhysicsWorld& world, int prop, int plane, CollisionMode mode,
                          CollisionWorker& worker);
