#pragma once

// An object that others collide with and that no force moves. Precalculated light uses it too.

#include <array>
#include <memory>

#include "engine/mesh/mesh_partition.h"
#include "engine/mesh/world_mesh.h"

struct BoxTree; // engine/geometry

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
    // By RefreshStaticMeshCollider. Set `refreshed` back after changing the matrix, and reset the
    // tree after changing the object.
    bool refreshed = false;
    WorldMesh worldMesh;
    Mat4 toObject;                      // from the world
    std::shared_ptr<BoxTree> tree;      // over the faces, in the object's space
    std::array<float, 3> treeKeys = {}; // the physics keys of its object and their blend, for it
};

// Place the collider where the object stands. The first divides its faces in whole clusters.
void InitMeshColliderPartition(StaticMeshCollider& collider, Object3D& object, float restitution,
                               float friction, int depth, const PartitionRules& rules = {});
void InitMeshColliderTree(StaticMeshCollider& collider, Object3D& object, float restitution,
                          float friction, int depth, const PartitionRules& rules = {});

void SetColliderMatrix(StaticMeshCollider& collider, const Mat4& matrix);
