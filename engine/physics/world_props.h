#pragma once

// Which props take part in a world. They belong to others, who take them out before they go.

#include "engine/physics/physics_world.h"

// The largest unlinked prop that it touches becomes its support. False: the world is full, or the
// prop is in it already.
[[nodiscard]] bool AddDynamicPropToWorld(PhysicsWorld& world, Prop& prop);
int FindPropIndexInWorld(const PhysicsWorld& world, const Prop& prop); // -1: it isn't there
bool IsPropInWorld(const PhysicsWorld& world, const Prop& prop);
inline bool IsInAnyWorld(const Prop& prop) {
    return prop.listIndex >= 0;
}
// The last prop takes its number. Its links go, and what slept on it wakes.
void RemovePropFromWorld(PhysicsWorld& world, Prop& prop);

// For whoever moves a prop, or lets others pass through it: what sleeps on it falls then.
void WakeNeighbours(PhysicsWorld& world, const Prop& prop);

// Slow sub-steps that a body stays awake when something woke it: enough for a fall to become faster
// than what may sleep.
int WakefulSubSteps(const PhysicsWorld& world);
// The same for one that has moved: it may stand on its edge, and needs longer to topple.
int SubStepsToSleep(const PhysicsWorld& world);

// For asserts: every prop knows its number, and what they rest on is there.
bool HasNumberedProps(const PhysicsWorld& world);
