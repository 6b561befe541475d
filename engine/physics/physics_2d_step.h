#pragma once

// The step that moves the bodies of a plane.

#include "engine/physics/physics_2d.h"

// Moves all dynamic bodies by dt, in as many equal sub-steps as the world has iterations.
void Process2DPhysics(Physics2DWorld& world, float dt);

// The segments' places in the world, and how easily the body turns.
void UpdateBodyFrame2D(Body2D& body);
