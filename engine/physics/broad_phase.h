#pragma once

// Which props may meet within a step, by sweep and prune.

#include "engine/physics/physics_world.h"

// Fills propOrder and pairCandidates.
void FindPairCandidates(PhysicsWorld& world);
