#include "engine/mesh/static_mesh_collider.h"

#include "engine/mesh/transforms.h"

namespace {

void PlaceCollider(StaticMeshCollider& collider, Object3D& object, float restitution,
                   float friction) {
    TransformObjectVertices(object);
    collider.object = &object;
    collider.matrix = ObjectPlacement(object);
    collider.restitution = restitution;
    collider.friction = friction;
    collider.active = true;
    collider.matrixGiven = false;
}

} // namespace

void InitMeshColliderPartition(StaticMeshCollider& collider, Object3D& object, float restitution,
                               float friction, int depth, const PartitionRules& rules) {
    PlaceCollider(collider, object, restitution, friction);
    BuildMeshClusterPartition(collider.partition, depth, object, rules);
}

void InitMeshColliderTree(StaticMeshCollider& collider, Object3D& object, float restitution,
                          float friction, int depth, const PartitionRules& rules) {
    PlaceCollider(collider, object, restitution, friction);
    BuildMeshFacePartition(collider.partition, depth, object, rules);
}

void SetColliderMatrix(StaticMeshCollider& collider, const Mat4& matrix) {
    collider.matrix = matrix;
    collider.matrixGiven = true;
    collider.refreshed = false;
}
