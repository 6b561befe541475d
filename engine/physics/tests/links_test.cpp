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
    PhysicsLink& second = AppendFixedSpringLink(*head.chain, {0, -5, 0}, *a, {}, 3);
    AppendPointLink(*second.chain, *a, *b, {}, {});
    ASSERT_EQ(world.links.size(), 1u);
    EXPECT_EQ(world.links[0]->links.size(), 3u);
    EXPECT_EQ(head.stiffness, 2);
    EXPECT_EQ(head.restLength, 0); // its points met
    EXPECT_EQ(second.restLength, 5);
}

TEST(Links, NewSpringsWakeBodies) {
    PhysicsWorld world;
    world.gravity = 0;
    auto a = MakeSphereBody({0, 0, 0}, 0.5f), b = MakeSphereBody({4, 0, 0}, 0.5f);
    ASSERT_TRUE(AddDynamicPropToWorld(world, *a) && AddDynamicPropToWorld(world, *b));
    a->resting = b->resting = true;
    NewSpringLink(world, *a, *b, {}, {}, 1);
    AppendFixedSpringLink(*world.links[0], {0, -5, 0}, *a, {0, -1, 0}, 1);
    world.links[0]->links[1]->restLength = 0;
    for (int i = 0; i < 20; i++) {
        RunPhysicsStep(world);
    }
    EXPECT_LT(a->position.y, -0.5f);
}

// Bodies that sleep on their links fall when those go, even if others still hold them together.
TEST(Links, WhatHungFalls) {
    for (const bool removeProp : {true, false}) {
        PhysicsWorld world;
        world.timeStep = 0.035f;
        std::vector<std::unique_ptr<Prop>> props;
        for (int i = 0; i < 4; i++) {
            const float y = 2.0f * static_cast<float>(i);
            props.push_back(MakeSphereBody({0, y, 0}, 0.5f));
            ASSERT_TRUE(AddDynamicPropToWorld(world, *props.back()));
            if (i == 0) {
                NewFixedLink(world, {0, -1, 0}, *props[0], {0, -1, 0});
            } else {
                NewPointLink(world, *props[i - 1], *props[i], {0, 1, 0}, {0, -1, 0});
            }
        }
        for (int i = 0; i < 200; i++) {
            RunPhysicsStep(world);
        }
        ASSERT_TRUE(props[3]->resting);
        if (removeProp) {
            RemovePropFromWorld(world, *props[1]);
        } else {
            EXPECT_FALSE(RemoveLinkChain(world, 4) || RemoveLinkChain(world, -1));
            EXPECT_TRUE(RemoveLinkChain(world, 2));
            EXPECT_EQ(world.links.size(), 3u);
        }
        for (int i = 0; i < 30; i++) {
            RunPhysicsStep(world);
        }
        EXPECT_NEAR(props[0]->position.y, 0, 0.05f);
        EXPECT_GT(props[2]->position.y, 6);
        EXPECT_GT(props[3]->position.y, 8);
    }
}

} // namespace
