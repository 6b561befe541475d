#pragma once

// How bodies answer what they touch.

#include "engine/physics/physics_world.h"

// Boxes are tested with a margin, so that all corners of a body that lands flat meet the ground at
// once. Bodies may therefore rest this far from each other.
inline float ContactMargin(float radius) {
    return 0.002f * radius;
}

// Farther than bodies rest from each other: what is nearer wakes with them.
constexpr float wakingReach = 0.001f;

// Whether the prop meets this candidate of its own where both are.
bool MayCollide(const Prop& prop, const PairCandidate& candidate, const Prop& other);

// For when the props have moved. Those whose boxes don't meet need no closer look.
void FindPropBoxes(PhysicsWorld& world);
inline bool AreNear(const PhysicsWorld& world, int propA, int propB) {
    const PositionBox &a = world.propBoxes[propA], &b = world.propBoxes[propB];
    return BoxesOverlap(a.min, a.max, b.min, b.max);
}

// Whether CollidePropJob has anything to test.
bool MayTouch(const PhysicsWorld& world, int prop);
// Finds the contacts of one awake prop with others, planes and meshes. Adds the pull of water and
// fluids to its forces.
void CollidePropJob(const PhysicsWorld& world, int prop, CollisionWorker& worker);
