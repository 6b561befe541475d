#pragma once

// Joints, hinges and springs between two props, or a prop and a fixed point of the world. Links
// that hang together belong in one chain: New... starts one at the end of the world's list,
// Append... adds to the chain of a given link.
//
// Anchors and axes stand in the spaces of their props, world points in the world.

#include "engine/physics/physics_world.h"

PhysicsLink& NewJointLink(PhysicsWorld& world, Prop& propA, Prop& propB, const Vec3& anchorA,
                          const Vec3& anchorB);
PhysicsLink& NewPointLink(PhysicsWorld& world, Prop& propA, Prop& propB, const Vec3& anchorA,
                          const Vec3& anchorB);
PhysicsLink& NewHingeLink(PhysicsWorld& world, Prop& propA, Prop& propB, const Vec3& anchorA,
                          const Vec3& anchorB, const Vec3& axisA, const Vec3& axisB);
PhysicsLink& NewSpringLink(PhysicsWorld& world, Prop& propA, Prop& propB, const Vec3& anchorA,
                           const Vec3& anchorB, float stiffness);
PhysicsLink& NewFixedLink(PhysicsWorld& world, const Vec3& worldPoint, Prop& prop,
                          const Vec3& anchor);
PhysicsLink& NewFixedHingeLink(PhysicsWorld& world, const Vec3& worldPoint, Prop& prop,
                               const Vec3& anchor, const Vec3& axis);
PhysicsLink& NewFixedSpringLink(PhysicsWorld& world, const Vec3& worldPoint, Prop& prop,
                                const Vec3& anchor, float stiffness);

PhysicsLink& AppendJointLink(PhysicsLink& link, Prop& propA, Prop& propB, const Vec3& anchorA,
                             const Vec3& anchorB);
PhysicsLink& AppendPointLink(PhysicsLink& link, Prop& propA, Prop& propB, const Vec3& anchorA,
                             const Vec3& anchorB);
PhysicsLink& AppendHingeLink(PhysicsLink& link, Prop& propA, Prop& propB, const Vec3& anchorA,
                             const Vec3& anchorB, const Vec3& axisA, const Vec3& axisB);
PhysicsLink& AppendSpringLink(PhysicsLink& link, Prop& propA, Prop& propB, const Vec3& anchorA,
                              const Vec3& anchorB, float stiffness);
PhysicsLink& AppendFixedLink(PhysicsLink& link, const Vec3& worldPoint, Prop& prop,
                             const Vec3& anchor);
PhysicsLink& AppendFixedHingeLink(PhysicsLink& link, const Vec3& worldPoint, Prop& prop,
                                  const Vec3& anchor, const Vec3& axis);
PhysicsLink& AppendFixedSpringLink(PhysicsLink& link, const Vec3& worldPoint, Prop& prop,
                                   const Vec3& anchor, float stiffness);

// Takes out every link that names the prop. Props without any link left are no longer linked.
void RemovePropLinks(PhysicsWorld& world, Prop& prop);
