#pragma once

// Where the way of a particle from one point to another meets planes, meshes and props. Each test
// appends at most one contact point for each face, plane or prop, with depth 0.

#include "engine/physics/physics_world.h"

bool SegmentPlaneContact(const PhysicsWorld& world, const Vec3& from, const Vec3& to, int plane,
                         CollisionMode mode, CollisionWorker& worker);
bool SegmentStaticMeshContact(const Vec3& from, const Vec3& to, const StaticMeshCollider& collider,
                              CollisionMode mode, CollisionWorker& worker);
bool SegmentPropContact(const PhysicsWorld& world, const Vec3& from, const Vec3& to, int prop,
                        CollisionMode mode, CollisionWorker& worker);

// Whether the segment touches the sphere, quickly.
bool SegmentSphereTest(const Vec3& from, const Vec3& to, const Vec3& centre, float radius);
