#include "engine/physics/particles.h"

#include <gtest/gtest.h>

#include "engine/physics/physics_step.h"
#include "engine/physics/planes.h"
#include "engine/physics/segment_tests.h"
#include "engine/physics/static_meshes.h"
#include "engine/physics/tests/bodies.h"

namespace {

TEST(Particles, BounceAndRest) {
    PhysicsWorld world;
    const auto ground = MakeGround(20, 4);
    AddStaticMeshToWorld(world, *ground, 0.5f, 0);
    world.timeStep = 0.1f;
    AllocateParticles(world, 2);
    ASSERT_TRUE(AddParticleToWorld(world, {0, -0.05f, 0}, {0, 2, 0}, 1, false));
    ASSERT_TRUE(AddParticleToWorld(world, {3, -2, 0}, {}, 1, false)); // at rest, but in the air
    world.particles[0].gravityOn = false;
    RunPhysicsStep(world);
    EXPECT_NEAR(world.particles[0].velocity.y, -1, 1e-4f);
    world.timeStep = 0.02f;
    for (int i = 0; i < 1000; i++) {
        RunPhysicsStep(world);
    }
    EXPECT_TRUE(world.particles[1].resting);
    EXPECT_NEAR(world.particles[1].position.y, 0, 0.1f);

    // A new one in the place of one that lay on the ground.
    world.particles[0].active = false;
    world.particles[1].active = false;
    ASSERT_TRUE(AddParticleToWorld(world, {}, {}, 1, false));
    ASSERT_TRUE(AddParticleToWorld(world, {3, -5, 0}, {}, 1, false));
    RunPhysicsStep(world);
    EXPECT_GT(world.particles[1].position.y, -5);
}

// The particle is far from the ground again when the step ends.
TEST(Particles, LongStepsKeepTheirHits) {
    PhysicsWorld world;
    const auto ground = MakeGround(20, 4);
    AddStaticMeshToWorld(world, *ground, 0.5f, 0);
    world.timeStep = 0.5f;
    world.particleSettings.radius = 1;
    world.particleSettings.iterations = 1;
    world.particleSettings.gridSize = {1, 1, 1};
    AllocateParticles(world, 1);
    ASSERT_TRUE(AddParticleToWorld(world, {0, -0.05f, 0}, {0, 2, 0}, 1, false));
    world.particles[0].gravityOn = false;
    RunLongPhysicsStep(world);
    EXPECT_TRUE(world.particleHits[0].hit);
}

TEST(Particles, KeepApart) {
    PhysicsWorld world;
    world.iterations = 1;
    world.particleSettings.radius = 1;
    world.particleSettings.iterations = 1;
    world.particleSettings.gridSize = {1, 1, 1}; // only those in one cell see each other
    AllocateParticles(world, 3);
    for (const float x : {0.0f, 0.6f, 0.6f}) { // two at one place
        ASSERT_TRUE(AddParticleToWorld(world, {x, 0, 0}, {}, 1, false));
    }
    for (PhysicsParticle& particle : world.particles) {
        particle.gravityOn = false;
    }
    RunPhysicsStep(world);
    // 0.2 of the way apart for each, of which it goes 0.15.
    EXPECT_NEAR(world.particles[0].position.x, -0.03f, 1e-5f);
    EXPECT_NEAR(world.particles[1].position.x, 0.63f, 1e-5f);
}

TEST(SegmentTests, Faces) {
    PhysicsWorld world;
    const auto ground = MakeGround(2);
    const StaticMeshCollider& collider = *AddStaticMeshToWorld(world, *ground, 0.5f, 0);
    struct Case {
        Vec3 from, to;
        bool hits;
    };
    for (const Case& c : {Case{{0.3f, -1, 0.2f}, {0.3f, 1, 0.2f}, true},
                          Case{{0.3f, 1, 0.2f}, {0.3f, -1, 0.2f}, false}, // from behind
                          Case{{0.3f, -0.04f, 0.2f}, {0.3f, -0.04f, 0.2f}, true},
                          Case{{0.3f, -0.06f, 0.2f}, {0.3f, -0.06f, 0.2f}, false},
                          Case{{1.3f, -1, 0.2f}, {1.3f, 1, 0.2f}, false}}) {
        CollisionWorker worker;
        EXPECT_EQ(SegmentStaticMeshContact(c.from, c.to, collider, CollisionMode::Contacts, worker),
                  c.hits)
            << c.from.x << " " << c.from.y;
        EXPECT_EQ(worker.contactPoints.size(), c.hits ? 1u : 0u);
    }
}

TEST(SegmentTests, Props) {
    PhysicsWorld world;
    for (const PropShape shape : {PropShape::Sphere, PropShape::TreeBox, PropShape::Mesh}) {
        const auto body = shape == PropShape::Sphere ? MakeSphereBody({5, 0, 0}, 1)
                                                     : MakeBoxBody({5, 0, 0}, {2, 2, 2}, shape);
        world.props = {body.get()};
        CollisionWorker worker;
        ASSERT_TRUE(SegmentPropContact(world, {5.1f, -3, 0.2f}, {5.1f, 0, 0.2f}, 0,
                                       CollisionMode::Contacts, worker));
        EXPECT_NEAR(worker.contactPoints.at(0).point.y, -1, 0.05f);
        EXPECT_LT(worker.contactPoints[0].normal.y, -0.9f);
        EXPECT_FALSE(
            SegmentPropContact(world, {7, -3, 0}, {7, 0, 0}, 0, CollisionMode::Contacts, worker));
    }
}

} // namespace
