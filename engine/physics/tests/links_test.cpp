#include "engine/physics/links.h"

#include <gtest/gtest.h>

#include "engine/physics/physics_step.h"
#include "engine/physics/tests/bodies.h"
#include "engine/physics/world_props.h"

namespace {

// Axes that point apart in the world don't twist the bodies: the first one holds.
TEST(Links, HingeKeepsBodiesAsTheyStand) {
    PhysicsWorld world;
    world.gravity = 0;
    world.timeStep = 0.035f;
    auto a = MakeSphereBody({0, 0, 0}, 0.5f), b = MakeSphereBody({2, 0, 0}, 0.5f);
    QuatFromAxisAngle(b->orientation, {0, 0, 1}, 1);
    ASSERT_TRUE(AddDynamicPropToWorld(world, *a) && AddDynamicPropToWorld(world, *b));
    Vec3 anchorB;
    Mat4 turn, back;
    Mat4Transpose(back, GetPropOrientationMatrix(*b, turn));
    anchorB = Transformed({-1, 0, 0}, back);
    NewHingeLink(world, *a, *b, {1, 0, 0}, anchorB, {1, 0, 0}, {1, 0, 0});
    const Quat before = b->orientation;
    for (int i = 0; i < 50; i++) {
        RunPhysicsStep(world);
    }
    EXPECT_NEAR(b->orientation.w, before.w, 1e-3f);
    EXPECT_NEAR(b->orientation.z, before.z, 1e-3f);
}

TEST(Links, AppendedOnesJoinTheChain) {
    PhysicsWorld world;
    auto a = MakeSphereBody({0, 0, 0}, 0.5f), b = MakeSphereBody({2, 0, 0}, 0.5f);
    ASSERT_TRUE(AddDynamicPropToWorld(world, *a) && AddDynamicPropToWorld(world, *b));
    PhysicsLink& head = NewSpringLink(world, *a, *b, {1, 0, 0}, {-1, 0, 0}, 2);
    PhysicsLink& second = AppendFixedSpringLink(head, {0, -5, 0}, *a, {}, 3);
    AppendPointLink(second, *a, *b, {}, {});
    ASSERT_EQ(world.links.size(), 1u);
    EXPECT_EQ(world.links[0]->links.size(), 3u);
    EXPECT_EQ(head.stiffness, 2);
    EXPECT_EQ(head.restLength, 0); // its points met
    EXPECT_EQ(second.restLength, 5);
}

} // namespace
