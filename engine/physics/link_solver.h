#pragma once

// The linked props' share of a step. They move chain by chain, so that their links hold.

#include "engine/physics/physics_world.h"

// At a step's start: numbers the chain's props and equations.
void PrepareLinkChain(LinkChain& chain);

// Moves the chain's props forward by a time. Chains without a common prop may run at once.
void SolveLinkChain(PhysicsWorld& world, LinkChain& chain, float time);

// Adds the pull of all springs to the forces of their props.
void ApplySprings(PhysicsWorld& world);
