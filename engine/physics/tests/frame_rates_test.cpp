// What games build holds for a minute, whatever their number of frames in a second.

#include <gtest/gtest.h>

#include "engine/physics/links.h"
#include "engine/physics/planes.h"
#include "engine/physics/tests/test_world.h"

namespace {

constexpr std::array frameRates = {30, 60, 144};

struct GameWorld : TestWorld {
    const int frameRate;

    explicit GameWorld(int frameRate) : frameRate(frameRate) {
        world.timeStep = 0.035f * 60 / static_cast<float>(frameRate);
    }
    void RunSeconds(float seconds) { Run(static_cast<int>(seconds * frameRate)); }
};

std::unique_ptr<Object3D> MakeGroundBlock(float size) {
    auto block = std::make_unique<Object3D>();
    CreateBoxMesh(*block, size, 1, size);
    ComputeFaceBoundingSpheres(*block);
    block->y = 0.5f; // its top is at y = 0
    return block;
}

TEST(FrameRates, RaftsAndBallsFloat) {
    for (const int frameRate : frameRates) {
        for (const bool mesh : {false, true}) {
            SCOPED_TRACE(testing::Message() << frameRate << ", mesh " << mesh);
            GameWorld test(frameRate);
            const auto water = MakeGround(40, 4);
            water->y = 1;
            if (mesh) {
                AddStaticMeshToWorld(test.world, *water, -1, 0.3f);
            } else {
                ASSERT_TRUE(AddWaterPlaneToWorld(test.world, 0, 1, 0, -1, 1, 0.3f));
            }
            const Prop& raft = test.Add(MakeBoxBody({}, {4, 0.4f, 2}, PropShape::TreeBox, 17.9f));
            const Prop& ball = test.Add(MakeSphereBody({8, 0, 0}, 0.5f, 10));
            Prop& light = test.Add(MakeBoxBody({-8, 0, 0}, {1, 1, 1}, PropShape::TreeBox, 1.5f));
            light.velocity.y = 9.81f; // as scripts let bodies fall
            float highest = 0;
            test.RunSeconds(5);
            EXPECT_NEAR(light.position.y, 1, 0.2f);
            for (int second = 5; second < 60; second++) {
                test.RunSeconds(1);
                highest = std::min(highest, raft.position.y);
            }
            EXPECT_GT(highest, -0.5f);
            EXPECT_NEAR(raft.position.y, 1, 0.2f);
            EXPECT_NEAR(std::abs(raft.rotationMatrix[5]), 1, 0.01f); // it lies level
            EXPECT_NEAR(ball.position.y, 1, 0.5f);
        }
    }
}

TEST(FrameRates, CratesGoDownWithLifts) {
    for (const int frameRate : frameRates) {
        for (const int iterations : {10, 20}) {
            for (const float speed : {0.2f, 1.0f, 4.0f}) { // in a second
                SCOPED_TRACE(testing::Message()
                             << frameRate << ", " << iterations << ", " << speed);
                GameWorld test(frameRate);
                test.world.iterations = iterations;
                const auto lift = MakeGroundBlock(4);
                AddStaticMeshToWorld(test.world, *lift, 0.3f, 0.3f);
                const Prop& crate = test.Add(MakeBoxBody({0, -0.51f, 0}, {1, 1, 1}));
                const Prop& ball = test.Add(MakeSphereBody({1.2f, -0.51f, 0}, 0.5f));
                test.RunSeconds(5);
                EXPECT_TRUE(crate.resting && ball.resting);
                for (int i = 0; i < 5 * frameRate; i++) {
                    lift->y += speed / static_cast<float>(frameRate);
                    test.Run(1);
                }
                test.RunSeconds(1);
                EXPECT_NEAR(crate.position.y, lift->y - 1, 0.02f);
                EXPECT_NEAR(ball.position.y, lift->y - 1, 0.02f);
            }
        }
    }
}

// Rising and sinking.
TEST(FrameRates, StacksStandOnLiftsInUnevenFrames) {
    for (const float speed : {-3.0f, 3.0f}) {
        TestWorld test;
        const auto lift = MakeGroundBlock(4);
        AddStaticMeshToWorld(test.world, *lift, 0.3f, 0.3f);
        for (int i = 0; i < 4; i++) {
            test.Add(MakeBoxBody({0, -0.51f - 1.01f * static_cast<float>(i), 0}, {1, 1, 1}));
        }
        for (int i = 0; i < 400; i++) {
            const float time = i % 2 == 0 ? 1 / 60.0f : 1 / 20.0f;
            test.world.timeStep = 0.035f * 60 * time;
            lift->y += i < 100 ? 0 : speed * time;
            test.Run(1);
        }
        for (int i = 0; i < 4; i++) {
            EXPECT_NEAR(test.bodies[i]->position.y, lift->y - 1 - static_cast<float>(i), 0.05f)
                << speed;
        }
    }
}

// Let go above a shelf that is thinner than their way in a sub-step, they bounce and stay on it.
TEST(FrameRates, ThingsLieOnThinShelves) {
    for (const int frameRate : {22, 25, 30, 60, 144}) {
        for (int height = 0; height < 20; height++) {
            SCOPED_TRACE(testing::Message() << frameRate << ", " << height);
            GameWorld test(frameRate);
            Object3D shelf;
            CreateBoxMesh(shelf, 0.6f, 0.06f, 4);
            ComputeFaceBoundingSpheres(shelf);
            AddStaticMeshToWorld(test.world, shelf, 0.3f, 0.3f);
            const float y = -0.2f - 0.03f * static_cast<float>(height);
            Prop& box = test.Add(MakeBoxBody({0, y, 0}, {0.25f, 0.3f, 0.25f}));
            Prop& ball = test.Add(MakeSphereBody({0, y, 1}, 0.15f));
            box.velocity.y = ball.velocity.y = 9.81f; // as scripts let bodies fall
            test.RunSeconds(2);
            EXPECT_NEAR(box.position.y, -0.18f, 0.02f);
            EXPECT_NEAR(ball.position.y, -0.18f, 0.02f);
        }
    }
}

// They go farther in a sub-step than the board is thick.
TEST(FrameRates, ThinSeesawsCarryWeights) {
    for (const int frameRate : {5, 12, 24, 30, 60, 144}) {
        for (const float height : {0.01f, 0.05f, 0.2f, 1.0f}) {
            SCOPED_TRACE(testing::Message() << frameRate << ", " << height);
            GameWorld test(frameRate);
            Prop& board = test.Add(MakeBoxBody({}, {3, 0.06f, 0.4f}));
            NewFixedHingeLink(test.world, {}, board, {}, {0, 0, 1});
            for (const float x : {-1.3f, 1.3f}) {
                test.Add(MakeBoxBody({x, -0.13f - height, 0}, {0.2f, 0.2f, 0.2f},
                                     PropShape::TreeBox, 0.1f));
            }
            for (const auto& body : test.bodies) {
                body->velocity.y = 9.81f; // as scripts let bodies fall
            }
            for (int i = 0; i < 3 * frameRate; i++) {
                RunLongPhysicsStep(test.world);
            }
            EXPECT_NEAR(test.bodies[1]->position.y, -0.13f, 0.02f);
            EXPECT_NEAR(test.bodies[2]->position.y, -0.13f, 0.02f);
        }
    }
}

// In two sub-steps each is below the ground.
TEST(FrameRates, SmallBallsStayOnTheGround) {
    GameWorld test(30);
    const auto ground = MakeGround(100, 10);
    AddStaticMeshToWorld(test.world, *ground, 0, 0.3f);
    for (int i = 0; i < 40; i++) {
        test.Add(MakeSphereBody({static_cast<float>(i) - 20, -5 - 0.2f * static_cast<float>(i), 3},
                                0.1f));
    }
    test.RunSeconds(4);
    for (const auto& ball : test.bodies) {
        EXPECT_NEAR(ball->position.y, -0.1f, 0.01f);
    }
}

// Each time they are put back to the surface, they could gain height.
TEST(FrameRates, BallsBounceNoHigherThanTheyFell) {
    for (const int frameRate : frameRates) {
        GameWorld test(frameRate);
        const auto ground = MakeGround(40, 8);
        AddStaticMeshToWorld(test.world, *ground, 1, 0.3f);
        const Prop& ball = test.Add(MakeSphereBody({0.3f, -3.2f, 0.4f}, 0.2f));
        for (int second = 0; second < 10; second++) {
            float highest = 0;
            for (int i = 0; i < frameRate; i++) {
                test.Run(1);
                highest = std::min(highest, ball.position.y);
            }
            EXPECT_GT(highest, -3.35f) << frameRate << ", " << second;
        }
    }
}

TEST(FrameRates, NothingHoldsBackImmovableBodies) {
    GameWorld test(30);
    test.world.gravity = 0;
    Prop& wall = test.Add(MakeBoxBody({-3, 0, 0}, {0.06f, 1, 1}, PropShape::TreeBox, 0));
    const Prop& ball = test.Add(MakeSphereBody({}, 0.1f));
    wall.velocity.x = 20;
    test.RunSeconds(0.5f);
    EXPECT_NEAR(wall.position.x, -3 + 20 * 15 * test.world.timeStep, 0.001f);
    EXPECT_GT(ball.position.x, wall.position.x);
}

TEST(FrameRates, FastBodiesBelowTheFloorMeetNothing) {
    GameWorld test(30);
    test.world.gravity = 0;
    test.Add(MakeBoxBody({3, 30, 0}, {0.06f, 1, 1}));
    Prop& ball = test.Add(MakeSphereBody({0, 30, 0}, 0.1f));
    ball.velocity.x = 20;
    test.RunSeconds(0.5f);
    EXPECT_NEAR(ball.position.x, 20 * 15 * test.world.timeStep, 0.001f);
}

TEST(FrameRates, WhatHitsWithoutABounceGoesOnTogether) {
    for (const int frameRate : frameRates) {
        for (const bool balls : {false, true}) {
            for (const float speed : {0.3f, 1.0f, 5.0f}) {
                SCOPED_TRACE(testing::Message() << frameRate << ", " << balls << ", " << speed);
                GameWorld test(frameRate);
                test.world.gravity = 0;
                for (const float x : {-1.0f, 1.0f}) {
                    test.Add(balls ? MakeSphereBody({x, 0, 0}, 0.25f)
                                   : MakeBoxBody({x, 0, 0}, {0.5f, 0.3f, 0.3f}));
                    test.bodies.back()->restitution = 0;
                }
                test.bodies[0]->velocity.x = speed;
                test.RunSeconds(5);
                EXPECT_NEAR(test.bodies[0]->velocity.x, speed / 2, 0.01f * speed);
                EXPECT_NEAR(test.bodies[1]->velocity.x, speed / 2, 0.01f * speed);
            }
        }
    }
}

// Those that still slept would take the push away, as a wall does.
TEST(FrameRates, RowsThatSleepGoOnTogetherWhenTheyAreHit) {
    for (const int frameRate : frameRates) {
        GameWorld test(frameRate);
        ASSERT_TRUE(AddPlaneToWorld(test.world, 0, -1, 0, 0.15f, 0, 0));
        for (const float x : {-2.0f, 1.0f, 1.5f, 2.0f}) {
            test.Add(MakeBoxBody({x, 0, 0}, {0.5f, 0.3f, 0.3f}));
            test.bodies.back()->restitution = 0;
        }
        test.bodies[0]->velocity.x = 1;
        test.RunSeconds(0.5f);
        EXPECT_TRUE(test.bodies[1]->resting && test.bodies[3]->resting);
        test.RunSeconds(3);
        for (const auto& body : test.bodies) {
            EXPECT_NEAR(body->velocity.x, 0.25f, 0.03f) << frameRate;
        }
    }
}

TEST(FrameRates, PlanksFallFlat) {
    struct Case {
        const char* name;
        Vec3 size;
        PropShape shape;
        bool onMesh;
    };
    for (const Case& c : {Case{"planks", {1, 0.4f, 1.2f}, PropShape::TreeBox, false},
                          Case{"plates", {0.4f, 1.2f, 0.1f}, PropShape::Mesh, false},
                          Case{"plates on a mesh", {0.4f, 1.2f, 0.1f}, PropShape::Mesh, true}}) {
        for (const int frameRate : frameRates) {
            SCOPED_TRACE(testing::Message() << c.name << ", " << frameRate);
            GameWorld test(frameRate);
            if (c.onMesh) {
                test.AddGround(320, 32);
            } else {
                ASSERT_TRUE(AddPlaneToWorld(test.world, 0, -1, 0, 0, 0.3f, 0.3f));
            }
            for (int i = 0; i < 100; i++) {
                const auto number = static_cast<float>(i);
                auto plank = MakeBoxBody({3 * number - 150, -1.5f, 0}, c.size, c.shape);
                Mat4 turn;
                Mat4RotateEulerDegreesVec(turn, {137 * number, 71 * number, 211 * number});
                QuatFromMatrix(plank->orientation, turn);
                test.Add(std::move(plank));
            }
            test.RunSeconds(6);
            for (const auto& plank : test.bodies) {
                const float height = -plank->position.y;
                const float wrong =
                    std::min({std::abs(height - c.size.x / 2), std::abs(height - c.size.y / 2),
                              std::abs(height - c.size.z / 2)});
                EXPECT_LT(wrong, 0.01f);
                EXPECT_TRUE(plank->resting);
            }
        }
    }
}

TEST(FrameRates, HeapsComeToRestInHollows) {
    for (const int frameRate : frameRates) {
        GameWorld test(frameRate);
        const auto hollow = MakeGround(40, 40);
        for (ObjectVertex& vertex : hollow->vertices) {
            vertex.y = -0.5f * std::min(8.0f, std::hypot(vertex.x, vertex.z));
        }
        ComputeFaceBoundingSpheres(*hollow);
        AddStaticMeshToWorld(test.world, *hollow, 0.3f, 0.3f);
        for (int i = 0; i < 30; i++) {
            const auto column = static_cast<float>(i % 3), row = static_cast<float>(i / 3 % 3);
            test.Add(MakeBoxBody(
                {1.1f * column - 1, -2 - 1.3f * static_cast<float>(i / 9), 1.2f * row - 1.1f},
                {1, 1, 1}));
        }
        test.RunSeconds(30);
        for (const auto& body : test.bodies) {
            EXPECT_TRUE(body->resting) << frameRate;
        }
    }
}

// The planks get a speed from their loads, which the links take back.
TEST(FrameRates, TautBridgesCarryCrates) {
    for (const int frameRate : frameRates) {
        SCOPED_TRACE(frameRate);
        GameWorld test(frameRate);
        for (int i = 0; i < 9; i++) {
            test.Add(MakeBoxBody({1.1f * static_cast<float>(i - 4), -10, 0}, {1, 0.2f, 2},
                                 PropShape::TreeBox, 6));
        }
        for (const float z : {-0.9f, 0.9f}) {
            const Vec3 end = {0.55f, 0, z}, start = {-0.55f, 0, z};
            for (int i = 0; i < 8; i++) {
                NewJointLink(test.world, *test.bodies[i], *test.bodies[i + 1], end, start);
            }
            NewFixedLink(test.world, {-4.95f, -10, z}, *test.bodies[0], start);
            NewFixedLink(test.world, {4.95f, -10, z}, *test.bodies[8], end);
        }
        for (const float x : {-2.0f, 0.0f, 2.0f}) {
            test.Add(MakeBoxBody({x, -11, 0}, {1, 1, 1}, PropShape::TreeBox, 10));
        }
        for (const auto& body : test.bodies) {
            body->velocity.y = 9.81f; // as scripts let bodies fall
        }
        test.RunSeconds(15);
        for (const auto& body : test.bodies) {
            EXPECT_TRUE(body->resting);
        }
        for (int i = 9; i < 12; i++) { // where the blow has left them
            EXPECT_NEAR(test.bodies[i]->position.y, -10.5f, 0.1f);
        }
    }
}

TEST(FrameRates, DoorsSlowDownAlike) {
    for (const int frameRate : frameRates) {
        GameWorld test(frameRate);
        test.world.gravity = 0;
        Prop& door = test.Add(MakeBoxBody({0.5f, 0, 0}, {1, 2, 0.1f}));
        door.angularDamping = 0.01f;
        NewFixedHingeLink(test.world, {}, door, {-0.5f, 0, 0}, {0, 1, 0});
        door.angularVelocity = {0, 2, 0};
        test.RunSeconds(0.5f);
        EXPECT_NEAR(Vec3Length(door.angularVelocity), 0.236f, 0.005f) << frameRate;
    }
}

// Where they turn round they are slow, and seem to lie on each other.
TEST(FrameRates, NothingFallsAsleepInTheAir) {
    for (const int frameRate : frameRates) {
        GameWorld test(frameRate);
        for (int i = 0; i < 20; i++) {
            const float y = -4 * static_cast<float>(i),
                        speed = -0.1f - 0.001f * static_cast<float>(i);
            test.Add(MakeSphereBody({0.3f, y, 0}, 0.5f)).velocity.y = speed;
            test.Add(MakeBoxBody({1.3f, y, 0}, {1, 1, 1})).velocity.y = speed;
        }
        for (const auto& body : test.bodies) {
            body->restCountdown = 0;
        }
        test.RunSeconds(0.5f);
        for (const auto& body : test.bodies) {
            EXPECT_GT(body->velocity.y, 5) << frameRate;
        }
    }
}

// After a pause, or for one key of an animation.
TEST(FrameRates, LongStepsLoseNothing) {
    GameWorld test(60);
    const auto ground = MakeGround(40, 4);
    AddStaticMeshToWorld(test.world, *ground, 0.3f, 0.3f);
    for (int i = 0; i < 20; i++) {
        test.Add(
            MakeBoxBody({2.0f * static_cast<float>(i % 5), -1.0f - 0.1f * static_cast<float>(i),
                         2.0f * static_cast<float>(i / 5)},
                        {1, 1, 1}));
    }
    test.world.timeStep *= 100;
    for (int i = 0; i < 20; i++) {
        ground->y += 0.5f;
        RunLongPhysicsStep(test.world);
        EXPECT_FALSE(i == 0 && test.world.contacts.empty());
    }
    for (const auto& body : test.bodies) {
        EXPECT_NEAR(body->position.y, 9.5f, 0.02f);
    }
}

// More than it can do in the time makes a game slow, but doesn't stop it.
TEST(FrameRates, LongStepsEndInTime) {
    GameWorld test(60);
    test.world.iterations = 5000000;
    const Prop& body = test.Add(MakeSphereBody({}, 0.5f));
    test.bodies[0]->velocity.y = 1;
    test.world.gravity = 0;
    test.world.timeStep = 10;
    RunLongPhysicsStep(test.world, {}, LongStep::InTime);
    EXPECT_GT(body.position.y, 0.05f);
    EXPECT_LT(body.position.y, 5);
    EXPECT_EQ(test.world.timeStep, 10);
}

} // namespace
