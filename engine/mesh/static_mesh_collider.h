#pragma once

// An object that others collide with and that no force moves. Precalculated light uses it too.

#include "engine/mesh/mesh_partition.h"

struct StaticMeshCollider {
    Object3D* object = nullptr; // not owned
    MeshPartition partition;    // of the object's faces
    Mat4 matrix;                // from the object to the world
    float restitution = 0;
    float friction = 0;
    bool active = false;
    bool matrixGiven = false; // set by a caller: the object's position and rotation don't count
};

// Place the collider where the object stands. The first divides its faces in whole clusters.
void InitMeshColliderPartition(StaticMeshCollider& collider, Object3D& object, float restitution,
                               float friction, int depth);
void InitMeshColliderTree(StaticMeshCollider& collider, Object3D& object, float restitution,
                          float friction, int depth);

void SetColliderMatrix(StaticMeshCollider& collider, const Mat4& matrix);
