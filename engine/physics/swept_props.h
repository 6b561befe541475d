#pragma once

// Fast bodies and thin ones: within a sub-step the one could go through the other.

#include "engine/physics/physics_world.h"

// Takes back the part of a body's way that leads it into or through another one, so that the two
// touch where they met. Their places are up to date before and after.
void HoldBackFastProps(PhysicsWorld& world);
