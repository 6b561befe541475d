#include "engine/physics/physics_2d.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

void ExpectNear(Vec2 a, Vec2 b) {
    EXPECT_NEAR(a.x, b.x, 1e-5f);
    EXPECT_NEAR(a.y, b.y, 1e-5f);
}

} // namespace

TEST(Physics2D, SegmentsKeepTheirOrderAndBounds) {
    Body2D body;
    Add2DSegment(body, 0, 0, 10, 0);
    EXPECT_EQ(body.segments[0].base1, Vec2(10, 0));
    EXPECT_EQ(body.segments[0].base2, Vec2(0, 0));
    EXPECT_EQ(body.radius, 10);
    Center2D(body);
    EXPECT_EQ(body.segments[0].base1, Vec2(5, 0));
    EXPECT_EQ(body.boundsMin, Vec2(-5, 0));

    Body2D box;
    box.position = {3, 3};
    Add2DSegment(box, 2, 4, 6, 8);
    Center2D(box);
    EXPECT_EQ(box.segments[0].base2, Vec2(-2, -2));
    EXPECT_EQ(box.boundsMax, Vec2(2, 2));
    EXPECT_FLOAT_EQ(box.radius, std::sqrt(32.0f));
    EXPECT_EQ(box.position, Vec2(3, 3));
}

TEST(Physics2D, PointsOfTurnedBodies) {
    Body2D body;
    body.position = {10, 5};
    body.angle = 1.5707963f;
    ExpectNear(BodyPointInWorld2D(body, {1, 0}), {10, 4});
    ExpectNear(WorldPointInBody2D(body, {10, 4}), {1, 0});
}

TEST(Physics2D, DeletingABodyMovesLaterOnesAndTakesItsJoints) {
    Physics2DWorld world;
    for (int i = 0; i < 3; i++) {
        EXPECT_EQ(AddDynamicBody2D(world).index, ~i);
        EXPECT_EQ(AddStaticBody2D(world).index, i);
    }
    Body2D &first = *world.dynamicBodies[0], &second = *world.dynamicBodies[1],
           &third = *world.dynamicBodies[2];
    world.currentJointClass = 5;
    AddJoint2D(world, first, second, 0, 0);
    AddSpring2D(world, second, third, 0, 0, 1);
    world.contacts = {{.a = ~0, .b = 1}, {.a = ~1, .b = 1}, {.a = ~1, .b = ~2}};
    DelDynamic2D(world, 0);
    ASSERT_EQ(world.contacts.size(), 2u);
    EXPECT_EQ(world.contacts[0].a, ~0);
    EXPECT_EQ(world.contacts[1].b, ~1);
    EXPECT_EQ(world.dynamicBodies[1].get(), &third);
    EXPECT_EQ(third.index, ~1);
    ASSERT_EQ(world.joints[5].size(), 1u);
    EXPECT_EQ(world.joints[5][0].bodyB, &third);
    EXPECT_TRUE(second.jointed);
    DelDynamic2D(world, 1);
    EXPECT_TRUE(world.joints[5].empty());
    EXPECT_FALSE(second.jointed);

    DelStatic2D(world, 1);
    EXPECT_EQ(world.staticBodies[1]->index, 1);
    for (const int slot : {-1, 2, 1000}) {
        DelStatic2D(world, slot);
        DelDynamic2D(world, slot);
    }
    EXPECT_EQ(world.staticBodies.size(), 2u);
    EXPECT_EQ(world.dynamicBodies.size(), 1u);
}

TEST(Physics2D, JointsOfTheCurrentClass) {
    Physics2DWorld world;
    world.gravity = 3;
    world.iterations = 7;
    Body2D &a = AddDynamicBody2D(world), &b = AddDynamicBall2D(world, 1);
    b.position = {3, 4};
    world.currentJointClass = 5;
    EXPECT_EQ(AddSpringLim2D(world, a, b, 100, 100, 2, 300), 0);
    EXPECT_EQ(AddPivot2D(world, a, b, 1, 2), 1);
    EXPECT_EQ(AddJointFixe2D(world, b, 3, 5), 2);
    EXPECT_EQ(world.jointClassCount, 6);
    EXPECT_EQ(world.joints[5][0].restLength, 5);
    EXPECT_EQ(world.joints[5][1].anchorB, Vec2(-2, -2));
    EXPECT_EQ(world.joints[5][2].fixedPoint, Vec2(3, 5));
    EXPECT_EQ(b.jointClass, 5);

    DelJointByIndex2D(world, 3);
    EXPECT_EQ(DelJoint2D(world, &b, &a), 3); // only in the order they were given
    EXPECT_EQ(DelJointFixe2D(world, &b), 2);
    EXPECT_EQ(DelJoint2D(world, &a, &b), 1);
    EXPECT_TRUE(world.joints[5][0].pivot);
    EXPECT_TRUE(a.jointed);
    DelJointByIndex2D(world, 0);
    EXPECT_FALSE(a.jointed);

    // Scripts may choose any class.
    for (const int jointClass : {-1, 64}) {
        world.currentJointClass = jointClass;
        EXPECT_EQ(AddJoint2D(world, a, b, 0, 0), -1);
        EXPECT_EQ(DelJoint2D(world, &a, &b), 0);
        DelJointByIndex2D(world, 0);
        EXPECT_FALSE(a.jointed);
    }

    world.currentJointClass = 2;
    AddJoint2D(world, a, b, 0, 0);
    Free2DPhysics(world);
    EXPECT_TRUE(world.dynamicBodies.empty());
    EXPECT_TRUE(world.joints[2].empty());
    EXPECT_EQ(world.jointClassCount, 0);
    EXPECT_EQ(world.currentJointClass, 2);
    EXPECT_EQ(world.gravity, 3);
    EXPECT_EQ(world.iterations, 7);
}
