#pragma once

// Joints, hinges and springs between two props, or a prop and a fixed point of the world. Links
// that hang together belong in one chain: New... starts one at the end of the world's list,
// Append... adds to one. To add later, keep the chain of a link: links go with their props, a chain
// stays until it or all of its world is removed. Props wake up when they get or lose a link.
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

PhysicsLink& AppendJointLink(LinkChain& chain, Prop& propA, Prop& propB, const Vec3& anchorA,
                             const Vec3& anchorB);
PhysicsLink& AppendPointLink(LinkChain& chain, Prop& propA, Prop& propB, const Vec3& anchorA,
                             const Vec3& anchorB);
PhysicsLink& AppendHingeLink(LinkChain& chain, Prop& propA, Prop& propB, const Vec3& anchorA,
                             const Vec3& anchorB, const Vec3& axisA, const Vec3& axisB);
PhysicsLink& AppendSpringLink(LinkChain& chain, Prop& propA, Prop& propB, const Vec3& anchorA,
                              const Vec3& anchorB, float stiffness);
PhysicsLink& AppendFixedLink(LinkChain& chain, const Vec3& worldPoint, Prop& prop,
                             const Vec3& anchor);
PhysicsLink& AppendFixedHingeLink(LinkChain& chain, const Vec3& worldPoint, Prop& prop,
                                  const Vec3& anchor, const Vec3& axis);
PhysicsLink& AppendFixedSpringLink(LinkChain& chain, const Vec3& worldPoint, Prop& prop,
                                   const Vec3& anchor, float stiffness);

// For whoever moves a prop that is in no world: springs don't tell sleeping ones that they pull.
void WakeLinkedProps(const PhysicsWorld& world, const Prop& prop);

// What loses its last link moves freely again.

// Takes out every link that names the prop.
void RemovePropLinks(PhysicsWorld& world, Prop& prop);
// By its number in the world's list; later ones move down. False: there is no such chain.
bool RemoveLinkChain(PhysicsWorld& world, int number);
