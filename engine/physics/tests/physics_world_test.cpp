#include "engine/physics/physics_world.h"

#include <gtest/gtest.h>

namespace {

TEST(PhysicsWorld, OldestParticleMakesRoom) {
    PhysicsWorld world;
    AllocateParticles(world, 2);
    EXPECT_TRUE(AddParticleToWorld(world, {1, 0, 0}, {}, 1, false));
    EXPECT_TRUE(AddParticleToWorld(world, {2, 0, 0}, {}, 1, false));
    EXPECT_FALSE(AddParticleToWorld(world, {3, 0, 0}, {}, 1, false));
    EXPECT_FALSE(AddParticleToWorld(world, {3, 0, 0}, {}, 1, true)); // nobody has aged
    world.particles[0].age = world.particles[1].age = 5;
    EXPECT_TRUE(AddParticleToWorld(world, {3, 0, 0}, {}, 1, true));
    EXPECT_EQ(world.particles[0].position.x, 3);
    EXPECT_EQ(world.particles[0].age, 0);
    EXPECT_EQ(world.particles[1].position.x, 2);
}

} // namespace
