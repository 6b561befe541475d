#include "engine/physics/planes.h"

#include <algorithm>
#include <cassert>
#include <cmath>

#include "engine/math/unit_length.h"
#include "engine/mesh/object3d.h"
#include "engine/physics/box_corners.h"
#include "engine/physics/props.h"

namespace {

bool AddPlane(PhysicsWorld& world, Vec4 equation, float response, float friction) {
    WaitPhysicsStep(world);
    const float length = Vec3Length({equation.x, equation.y, equation.z});
    constexpr float shortest = 1e-18f; // below it squares are too coarse
    if (!(length > shortest) || !std::isfinite(length) || !std::isfinite(equation.w / length)) {
        return false;
    }
    Vec3NormalizeFast(equation);
    world.planes.push_back({equation, response, friction});
    return true;
}

Vec3 NormalOf(const PhysicsPlane& plane) {
    return {plane.equation.x, plane.equation.y, plane.equation.z};
}

struct PlaneTest {
    const Prop& prop;
    const PhysicsPlane& plane;
    int number = 0;
    CollisionMode mode;
    CollisionWorker& worker;

    float Margin() const { return mode == CollisionMode::Contacts ? worker.envelope : 0; }
    void Append(float depth, const Vec3& point, int corner = -1) const {
        if (mode == CollisionMode::Contacts) {
            worker.contactPoints.push_back(
                {depth, NormalOf(plane), point, ContactKind::Plane, number, {}, corner});
        }
    }
};

bool EdgesCrossPlane(const PlaneTest& test) {
    const Prop& prop = test.prop;
    const std::vector<Vec3>& vertices = prop.worldMesh.vertices;
    bool touches = false;
    for (const ObjectEdge& edge : prop.reducedMesh->edgeList) {
        const Vec3 &a = vertices[edge.a], &b = vertices[edge.b];
        const float distanceA = PlaneDistance(test.plane.equation, a) - test.Margin();
        const float distanceB = PlaneDistance(test.plane.equation, b) - test.Margin();
        if (distanceA * distanceB < 0) {
            const int corner = distanceA < 0 ? edge.a : edge.b;
            test.Append(-std::min(distanceA, distanceB), vertices[corner], corner);
            touches = true;
        }
    }
    return touches;
}

bool BoxTouchesPlane(const PlaneTest& test, const BoundingTreeNode& node) {
    bool touches = false;
    for (const Vec3& corner : BoxCorners(node, 0, test.prop.collisionMatrix)) {
        const float distance = PlaneDistance(test.plane.equation, corner);
        if (distance < test.Margin()) {
            test.Append(test.Margin() - distance, corner - NormalOf(test.plane) * distance);
            touches = true;
        }
    }
    return touches;
}

bool TreeTouchesPlane(const PlaneTest& test, const BoundingTreeNode& node) {
    if (!node.front && !node.back) {
        return BoxTouchesPlane(test, node);
    }
    const PlaneTest quick = {test.prop, test.plane, test.number, CollisionMode::Test, test.worker};
    if (!BoxTouchesPlane(quick, node)) {
        return false;
    }
    const bool front = node.front && TreeTouchesPlane(test, *node.front);
    const bool back = node.back && TreeTouchesPlane(test, *node.back);
    return front || back;
}

// A thin mesh that fell flat has no edge that crosses the plane: its box lifts it.
bool IsBelowPlane(const PlaneTest& test) {
    const auto& box = test.prop.boundingTree;
    return box &&
           PlaneDistance(test.plane.equation, Transformed(box->centre, test.prop.collisionMatrix)) <
               test.Margin() &&
           TreeTouchesPlane(test, *box);
}

} // namespace

bool AddPlaneToWorld(PhysicsWorld& world, float a, float b, float c, float d, float restitution,
                     float friction) {
    return AddPlane(world, {a, b, c, d}, restitution, friction);
}

bool AddWaterPlaneToWorld(PhysicsWorld& world, float a, float b, float c, float d, float viscosity,
                          float friction) {
    return AddPlane(world, {a, b, c, d}, -viscosity, friction);
}

bool CollidePropWithPlane(const PhysicsWorld& world, int prop, int plane, CollisionMode mode,
                          CollisionWorker& worker) {
    const PlaneTest test = {*world.props[prop], world.planes[plane], plane, mode, worker};
    assert(HasUnitLength(NormalOf(test.plane)));
    const Prop& body = test.prop;
    const float distance = PlaneDistance(test.plane.equation, body.position);
    const bool near = distance < PropReach(body) + test.Margin();
    switch (body.shapeKind) {
        case PropShape::Sphere:
            if (near) {
                test.Append(body.radius + test.Margin() - distance,
                            body.position - NormalOf(test.plane) * body.radius);
            }
            return near;
        case PropShape::Mesh:
            return near && body.reducedMesh && (EdgesCrossPlane(test) || IsBelowPlane(test));
        case PropShape::TreeBox:
            return near && body.boundingTree && TreeTouchesPlane(test, *body.boundingTree);
        default:
            return false;
    }
}
