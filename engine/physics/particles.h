#pragma once

// The particles' share of a step. They run on the thread that calls them.

#include "engine/physics/physics_world.h"

// At a step's start: sorts the particles into the grid, and turns pushes into forces.
void BeginParticleStep(PhysicsWorld& world);
// Moves the particles, keeps them apart, and lets them bounce. Props that they hit wake.
void StepParticles(PhysicsWorld& world);
