#pragma once

// Moves a world forward by its timeStep, in equal sub-steps. The result is the same on any number
// of threads.

#include <functional>

#include "engine/physics/physics_world.h"

// Waits for a step on another thread first.
void RunPhysicsStep(PhysicsWorld& world, const StepRules& rules = {});

// A game that needs more time for its physics than it has can leave out the rest of a long step.
// Otherwise each frame would be longer than the last.
enum class LongStep { Whole, InTime };

// The same for a time of any length, after a pause or for one key of an animation. In a single long
// step bodies would pass through what they meet.
void RunLongPhysicsStep(PhysicsWorld& world, const StepRules& rules = {},
                        LongStep kind = LongStep::Whole);

// Runs the work on another thread; it calls RunPhysicsStep, and may do more before and after. Until
// WaitPhysicsStep the display matrices keep the last finished step.
void StartPhysicsStep(PhysicsWorld& world, std::function<void(PhysicsWorld&)> work);

void UpdatePropMatrices(PhysicsWorld& world); // the display matrices of all props
