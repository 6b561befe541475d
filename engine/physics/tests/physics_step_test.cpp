#include "engine/physics/physics_step.h"

#include <gtest/gtest.h>

#include <cmath>

#include "engine/physics/planes.h"
#include "engine/physics/static_meshes.h"
#include "engine/physics/tests/test_world.h"
#include "engine/physics/world_props.h"

namespace {

// The forces of a call begin with its second sub-step. A body that may only sleep for one slow
// sub-step falls asleep before they do.
TEST(PhysicsStep, FreeFall) {
    struct Case {
        int restCountdown;
        float speed, y, laterSpeed, laterY;
    };
    for (const Case& c : {Case{2, 8.829f, 3.5316f, 17.658f, 15.8922f}, Case{1, 0, 0, 0, 0}}) {
        TestWorld test;
        test.world.timeStep = 1;
        Prop& sphere = test.Add(MakeSphereBody({}, 1));
        sphere.restCountdown = c.restCountdown;
        test.Run(1);
        EXPECT_NEAR(sphere.velocity.y, c.speed, 1e-4f);
        EXPECT_NEAR(sphere.position.y, c.y, 1e-4f);
        test.Run(1);
        EXPECT_NEAR(sphere.velocity.y, c.laterSpeed, 1e-4f);
        EXPECT_NEAR(sphere.position.y, c.laterY, 1e-4f);
        EXPECT_EQ(sphere.resting, c.speed == 0);
        EXPECT_EQ(sphere.displayMatrix[13], sphere.position.y);
    }
}

// With a single sub-step bodies fall and collide too.
TEST(PhysicsStep, OneSubStep) {
    TestWorld test;
    test.world.iterations = 1;
    test.world.timeStep = 0.01f;
    ASSERT_TRUE(AddPlaneToWorld(test.world, 0, -1, 0, 5, 0.3f, 0.3f));
    Prop& sphere = test.Add(MakeSphereBody({}, 1));
    test.Run(50);
    EXPECT_GT(sphere.position.y, 0.5f);
    test.Run(1000);
    EXPECT_NEAR(sphere.position.y, 4, 0.1f);
}

TEST(PhysicsStep, BodiesComeToRest) {
    for (const bool onMesh : {false, true}) {
        for (const float response : {0.0f, 0.3f}) {
            for (const PropShape shape : {PropShape::Sphere, PropShape::TreeBox, PropShape::Mesh}) {
                TestWorld test;
                if (onMesh) {
                    test.AddGround(40, 8);
                    test.world.staticMeshes[0].restitution = response;
                } else {
                    ASSERT_TRUE(AddPlaneToWorld(test.world, 0, -1, 0, 0, response, 0.3f));
                }
                Prop& body = test.Add(shape == PropShape::Sphere
                                          ? MakeSphereBody({0.3f, -4, 0.2f}, 1)
                                          : MakeBoxBody({0.3f, -4, 0.2f}, {2, 2, 2}, shape));
                test.Run(1500);
                const std::string name = "shape " + std::to_string(static_cast<int>(shape)) +
                                         (onMesh ? " on a mesh " : " on a plane ") +
                                         std::to_string(response);
                EXPECT_NEAR(body.position.y, -1, 0.15f) << name;
                EXPECT_LT(std::abs(body.position.x - 0.3f), 0.5f) << name;
                EXPECT_LT(Vec3Length(body.velocity), 0.2f) << name;
            }
        }
    }
}

// All of it gets behind the ground within one sub-step.
TEST(PhysicsStep, FlatBodiesStayOnTheGround) {
    for (const bool onMesh : {false, true}) {
        for (const PropShape shape : {PropShape::TreeBox, PropShape::Mesh}) {
            SCOPED_TRACE(testing::Message() << static_cast<int>(shape) << " on mesh " << onMesh);
            TestWorld test;
            if (onMesh) {
                test.AddGround(40, 8);
            } else {
                ASSERT_TRUE(AddPlaneToWorld(test.world, 0, -1, 0, 0, 0.3f, 0.3f));
            }
            const Prop& card = test.Add(MakeBoxBody({0.3f, -4, 0.2f}, {2, 0, 2}, shape));
            test.Run(600);
            EXPECT_NEAR(card.position.y, 0, 0.05f);
            EXPECT_TRUE(card.resting);
        }
    }
}

// Slow at its peak, a ball still comes down.
TEST(PhysicsStep, ThrownBallComesBack) {
    for (int i = 0; i < 20; i++) {
        TestWorld test;
        Prop& ball = test.Add(MakeSphereBody({}, 1));
        ball.velocity.y = -1 - 0.01f * static_cast<float>(i);
        test.Run(30);
        EXPECT_GT(ball.velocity.y, 1) << i;
    }
}

// What floats comes to rest at the surface, on a plane of water as on a mesh; what is heavy sinks.
TEST(PhysicsStep, WaterCarriesLightBodies) {
    for (const bool mesh : {false, true}) {
        TestWorld test;
        test.AddGround(40, 4);
        const auto water = MakeGround(40, 4);
        water->y = -10;
        if (mesh) {
            AddStaticMeshToWorld(test.world, *water, -1, 0.3f);
        } else {
            ASSERT_TRUE(AddWaterPlaneToWorld(test.world, 0, 1, 0, 10, 1, 0.3f));
        }
        const Prop& light = test.Add(MakeSphereBody({0, -12, 0}, 1, 3));
        const Prop& box = test.Add(MakeBoxBody({5, -11, 0}, {2, 1, 1}, PropShape::TreeBox, 3));
        const Prop& heavy = test.Add(MakeSphereBody({-5, -12, 0}, 1, 500));
        test.Run(1500);
        for (const Prop* prop : {&light, &box}) {
            EXPECT_NEAR(prop->position.y, -9.9f, 0.15f) << mesh;
            EXPECT_LT(Vec3Length(prop->velocity), 0.1f) << mesh;
        }
        EXPECT_NEAR(heavy.position.y, -1, 0.15f) << mesh;
    }
}

// Fluids draw near ones, thick surroundings slow them, and warm ones rise.
TEST(PhysicsStep, FluidsPullAndRise) {
    TestWorld test;
    test.world.gravity = 0;
    for (const float x : {0.0f, 1.5f, 20.0f, 30.0f}) {
        Prop& prop = test.Add(MakeSphereBody({x, 0, 0}, 0.5f));
        prop.fluid = true;
        prop.fluidViscosity = 1;
        prop.fluidTemperature = test.world.fluidTemperature;
        prop.velocity.z = 1;
    }
    test.bodies[3]->fluidTemperature += 10;
    test.Run(1);
    EXPECT_GT(test.bodies[0]->velocity.x, 0.01f);
    EXPECT_LT(test.bodies[1]->velocity.x, -0.01f);
    EXPECT_EQ(test.bodies[2]->velocity, Vec3(0, 0, 1));
    EXPECT_LT(test.bodies[3]->velocity.y, -0.1f);

    test.world.fluidViscosity = 5; // far more than it takes to stop them
    test.Run(1);
    for (const auto& prop : test.bodies) {
        EXPECT_LT(std::abs(prop->velocity.z), 0.01f);
    }
}

// A ground that moves lifts a sleeping body, and lets it fall when it leaves.
TEST(PhysicsStep, MovingGroundCarriesBodies) {
    TestWorld test;
    test.AddGround(10, 2);
    const Prop& box = test.Add(MakeBoxBody({0, -0.6f, 0}, {1, 1, 1}));
    test.Run(100);
    EXPECT_TRUE(box.resting);
    for (int i = 0; i < 100; i++) {
        test.ground->y -= 0.03f;
        test.Run(1);
    }
    EXPECT_EQ(test.ground->y, test.world.staticMeshes[0].previousPosition.y);
    EXPECT_NEAR(box.position.y, -3.5f, 0.05f);
    test.Run(30);
    EXPECT_TRUE(box.resting);
    test.ground->x = 50;
    test.Run(30);
    EXPECT_GT(box.position.y, -2);
}

// Towers stand, asleep. Whoever takes out a body or hits one wakes them.
TEST(PhysicsStep, TowerStandsUntilHit) {
    TestWorld test;
    test.AddGround(40, 8);
    for (int i = 0; i < 8; i++) {
        test.Add(MakeBoxBody({0.05f * (i % 2), -0.51f - 1.02f * i, 0}, {1, 1, 1}));
    }
    test.Run(300);
    for (int i = 0; i < 8; i++) {
        EXPECT_NEAR(test.bodies[i]->position.y, -0.5f - i, 0.05f) << i;
        EXPECT_TRUE(test.bodies[i]->resting) << i;
    }
    RemovePropFromWorld(test.world, *test.bodies[0]);
    test.Run(50);
    EXPECT_NEAR(test.bodies[7]->position.y, -6.5f, 0.1f);

    Prop& ball = test.Add(MakeSphereBody({-6, -4, 0}, 0.5f, 5));
    ball.velocity.x = 15;
    test.Run(100);
    EXPECT_GT(test.bodies[7]->position.y, -5.5f); // it came down
}

// A pile of all shapes, run in turn on one thread and on all.
TEST(PhysicsStep, SameResultOnAnyNumberOfThreads) {
    std::vector<std::vector<float>> results;
    for (const bool threaded : {false, true}) {
        TestWorld test;
        test.AddGround(30, 10);
        for (int i = 0; i < 200; i++) {
            const Vec3 position = {1.7f * (i % 6) - 5 + 0.1f * (i % 7), -2 - 1.9f * (i / 36),
                                   1.7f * (i / 6 % 6) - 5};
            test.Add(i % 3 == 0 ? MakeSphereBody(position, 0.8f)
                                : MakeBoxBody(position, {1.5f, 1.2f, 1.6f},
                                              i % 3 == 1 ? PropShape::TreeBox : PropShape::Mesh));
        }
        StepRules rules;
        rules.physicsThreaded = threaded;
        test.Run(100, rules);
        std::vector<float>& result = results.emplace_back();
        for (const auto& body : test.bodies) {
            const Vec3& at = body->position;
            const Quat& turn = body->orientation;
            result.insert(result.end(), {at.x, at.y, at.z, turn.w, turn.x, turn.y, turn.z});
        }
        for (const PhysicsContact& contact : test.world.contacts) {
            result.push_back(contact.normalSpeed);
        }
    }
    EXPECT_EQ(results[0], results[1]);
}

// Whoever changes a world gets it after the step; the step itself may change it too.
TEST(PhysicsStep, ChangesWaitForRunningStep) {
    TestWorld test;
    Prop& first = test.Add(MakeSphereBody({}, 1));
    auto second = MakeSphereBody({10, 0, 0}, 1);
    auto third = MakeSphereBody({20, 0, 0}, 1);
    std::atomic<bool> ended = false;
    StartPhysicsStep(test.world, [&](PhysicsWorld& world) {
        for (int i = 0; i < 200; i++) {
            RunPhysicsStep(world);
        }
        EXPECT_TRUE(AddDynamicPropToWorld(world, *second));
        ended = true;
    });
    EXPECT_TRUE(AddDynamicPropToWorld(test.world, *third));
    EXPECT_TRUE(ended);
    EXPECT_EQ(test.world.props, (std::vector<Prop*>{&first, second.get(), third.get()}));
    EXPECT_EQ(first.displayMatrix[13], 0); // as before the step
    UpdatePropMatrices(test.world);
    EXPECT_GT(first.displayMatrix[13], 1);
}

TEST(PhysicsStep, SurvivesNumbersThatAreNone) {
    TestWorld test;
    test.AddGround(20, 2);
    Prop& lost = test.Add(MakeSphereBody({0, -1, 0}, 1));
    Prop& other = test.Add(MakeSphereBody({0, -1, 0}, 1)); // at the same place
    Prop& massless = test.Add(MakeSphereBody({0.5f, -1, 0}, 1, 0));
    lost.velocity.x = std::nanf("");
    lost.angularVelocity.y = INFINITY;
    test.Run(100);
    for (const Prop* prop : {&lost, &other, &massless}) {
        EXPECT_TRUE(std::isfinite(Vec3Length(prop->position))) << prop->listIndex;
    }
}

} // namespace
