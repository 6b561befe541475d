#pragma once

// Meshes that bodies collide with and that no force moves. Callers may move their objects between
// two steps; the step slides them along.

#include "engine/physics/physics_world.h"

struct Object3D;

// The object outlives the world. Its faces get the collider's number times 16384 as their tag. The
// pointer holds until the next mesh is added.
StaticMeshCollider* AddStaticMeshToWorld(PhysicsWorld& world, Object3D& object, float restitution,
                                         float friction);

// Whether the object takes other physics keys than at the last refresh.
bool StaticMeshChangesShape(const StaticMeshCollider& collider);
// Puts the collider where its object stands, or by its own matrix if that was given.
void RefreshStaticMeshCollider(StaticMeshCollider& collider);

// Around a step: lists the faces that the awake props may meet in it.
void FindNearFaces(PhysicsWorld& world);
void ForgetNearFaces(PhysicsWorld& world);

// Bodies only meet faces whose front their middle is on. One that went through a face since the
// sub-step's start gets `swept`, and in sweptPosition the place in front of it: its position stays,
// as others read it.
bool CollidePropWithStaticMesh(const PhysicsWorld& world, int prop,
                               const StaticMeshCollider& collider, CollisionMode mode,
                               CollisionWorker& worker);

// The numbers of all faces whose boxes may meet a sphere, and of others near it.
void CollectFacesNearSphere(const StaticMeshCollider& collider, const Vec3& centre, float radius,
                            std::vector<int>& faces);
// The same for the box around a line.
void CollectFacesNearLine(const StaticMeshCollider& collider, const Vec3& from, const Vec3& to,
                          std::vector<int>& faces);
