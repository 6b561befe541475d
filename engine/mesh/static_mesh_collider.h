#pragma once

// An object that others collide with and that no force moves. Precalculated light uses it too.

#include "engine/mesh/mesh_partition.h"
#include "engine/mesh/world_mesh.h"

struct StaticMeshCollider {
    Object3D* object = nullptr; // not owned
    MeshPartition partition;    // of the object's faces
    Mat4 matrix;                // from the object to the world
    float restitution = 0;      // negative: water, and minus its viscosity
    float friction = 0;
    bool active = false;
    bool matrixGiven = false; // set by a caller: the object's position and rotation don't count

    // ---- Of the physics

    int index = 0; // in its world's list
    // Where the object stood at the end of the last step, and where it goes in the next. Rotations
    // are Euler degrees.
    Vec3 previousPosition, previousRotation;
    Vec3 position, rotation;
    bool moving = false; // in the running step
    // By RefreshStaticMeshCollider; set `refreshed` back after changing the object or the matrix.
    bool refreshed = false;
    WorldMesh worldMesh;
    Vec3 extents;             // largest coordinate along each axis of the object, from its origin
    float boundingRadius = 0; // length of the extents
};

// Place the collider where the object stands. The first divides its faces in whole clusters.
void InitMeshColliderPartition(StaticMeshCollider& collider, Object3D& object, float restitution,
                               float friction, int depth, const PartitionRules& rules = {});
void InitMeshColliderTree(StaticMeshCollider& collider, Object3D& object, float restitution,
                          float friction, int depth, const PartitionRules& rules = {});

void SetColliderMatrix(StaticMeshCollider& collider, const Mat4& matrix);
