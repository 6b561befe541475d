#include "engine/physics/pair_contacts.h"

#include <cassert>

#include "engine/physics/box_contacts.h"
#include "engine/physics/mesh_contacts.h"

namespace {

bool IsTree(const Prop& prop) {
    return (prop.shapeKind == PropShape::TreeBox || prop.shapeKind == PropShape::Mesh) &&
           prop.boundingTree != nullptr;
}

} // namespace

bool DispatchCollisionPair(const PhysicsWorld& world, int a, int b, CollisionMode mode,
                           CollisionWorker& worker) {
    assert(a != b);
    const Prop &propA = *world.props[a], &propB = *world.props[b];
    const bool sphereA = propA.shapeKind == PropShape::Sphere;
    const bool sphereB = propB.shapeKind == PropShape::Sphere;
    if ((!sphereA && !IsTree(propA)) || (!sphereB && !IsTree(propB))) {
        return false;
    }
    if (sphereA && sphereB) {
        return CollideSphereSphere(world, a, b, mode, worker);
    }
    if (sphereA) {
        return CollideSphereWithTree(world, a, b, *propB.boundingTree, mode, worker);
    }
    if (sphereB) {
        return CollideTreeWithSphere(world, a, b, *propA.boundingTree, mode, worker);
    }
    if (propA.shapeKind != PropShape::Mesh || propB.shapeKind != PropShape::Mesh) {
        return CollideTrees(world, a, b, *propA.boundingTree, *propB.boundingTree, mode, worker);
    }
    const bool exact = propA.exactMesh && propB.exactMesh;
    const bool boxesTouch = CollideTreeBoxes(world, a, b, *propA.boundingTree, *propB.boundingTree,
                                             exact ? CollisionMode::Test : mode, worker);
    return boxesTouch && (!exact || CollideExactMeshes(world, a, b, mode, worker));
}

bool CollideSphereSphere(const PhysicsWorld& world, int a, int b, CollisionMode mode,
                         CollisionWorker& worker) {
    const Prop &sphereA = *world.props[a], &sphereB = *world.props[b];
    const Vec3 way = sphereB.position - sphereA.position;
    const float reach = sphereA.radius + sphereB.radius;
    const float apart = mode == CollisionMode::Test ? worker.envelope : 0;
    if (!(Vec3LengthSquared(way) < (reach + apart) * (reach + apart))) {
        return false;
    }
    if (mode == CollisionMode::Contacts) {
        Vec3 towardsB = way;
        if (Vec3Normalize(towardsB) == 0) {
            towardsB = {0, a < b ? 1.0f : -1.0f, 0}; // at the same place: one goes up
        }
        worker.contactPoints.push_back(
            {0, -towardsB, sphereA.position + towardsB * sphereA.radius, ContactKind::Prop, b});
        if (!sphereA.fluid && !sphereB.fluid) { // drops may flow into each other
            worker.contactPoints.back().gap = Vec3Length(way) - reach;
        }
    }
    return true;
}
