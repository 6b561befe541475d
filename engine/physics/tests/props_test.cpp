#include "engine/physics/props.h"

#include <gtest/gtest.h>

#include <cmath>

#include "engine/mesh/prop.h"

namespace {

std::unique_ptr<BoundingTreeNode> MakeBox(float x, float y, float z) {
    auto box = std::make_unique<BoundingTreeNode>();
    box->maxExtent = box->minExtent = {x, y, z};
    return box;
}

TEST(Props, InertiaOfShapes) {
    Prop sphere;
    SetPropShapeSphere(sphere);
    SetPropRadius(sphere, 1);
    EXPECT_FLOAT_EQ(SetPropMass(sphere, 2), 0.5f);
    ComputePropInertia(sphere);
    EXPECT_FLOAT_EQ(sphere.inertia[5], 0.8f);
    EXPECT_FLOAT_EQ(sphere.inverseInertia[10], 1.25f);

    Prop box;
    SetPropShapeTreeBox(box);
    box.boundingTree = MakeBox(1, 2, 3);
    SetPropMass(box, 12);
    ComputePropInertia(box);
    EXPECT_FLOAT_EQ(box.inertia[0], 52);
    EXPECT_FLOAT_EQ(box.inertia[5], 40);
    EXPECT_FLOAT_EQ(box.inertia[10], 20);

    // Nothing infinite comes out of a body without mass or size.
    SetPropMass(box, 0);
    ComputePropInertia(box);
    EXPECT_EQ(box.inverseMass, 0);
    EXPECT_EQ(box.inverseInertia[0], 0);
}

// An orientation turns the way its angular velocity says: a point moves by their cross product.
TEST(Props, OrientationFollowsAngularVelocity) {
    Prop prop;
    QuatFromEulerDegrees(prop.orientation, 20, -35, 50);
    prop.position = {1, 2, 3};
    const Vec3 turn = {0.3f, -0.7f, 0.5f};
    const Vec3 point = {1, 2, -1};
    RefreshPropWorldState(prop);
    const Vec3 before = Transformed(point, prop.collisionMatrix);
    const float time = 0.001f;
    TurnOrientation(prop.orientation, turn, time);
    RefreshPropWorldState(prop);
    const Vec3 moved = (Transformed(point, prop.collisionMatrix) - before) * (1 / time);
    const Vec3 expected = Cross(turn, before - prop.position);
    EXPECT_LT(Vec3Length(moved - expected), 0.01f);
}

} // namespace
