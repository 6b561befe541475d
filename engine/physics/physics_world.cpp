#include "engine/physics/physics_world.h"

#include <algorithm>

void WaitPhysicsStep(PhysicsWorld& world) {
    if (world.stepThread != std::this_thread::get_id()) {
        world.stepJob.Join();
    }
}

void ResetPhysicsWorld(PhysicsWorld& world) {
    WaitPhysicsStep(world);
    world.props.clear();
    world.staticMeshes.clear();
    world.planes.clear();
    world.links.clear();
    world.contacts.clear();
    world.contactPushes.clear();
    world.particleHits.clear();
    world.floorLevel = lowestFloorLevel;
}

void SetWorldGravity(PhysicsWorld& world, float gravity) {
    WaitPhysicsStep(world);
    world.gravity = gravity;
}

void SetWorldIterations(PhysicsWorld& world, int iterations) {
    WaitPhysicsStep(world);
    world.iterations = iterations;
}

void SetWorldTimeStep(PhysicsWorld& world, float time) {
    WaitPhysicsStep(world);
    world.timeStep = time;
}

void SetStaticIterations(PhysicsWorld& world, int iterations) {
    WaitPhysicsStep(world);
    world.staticIterations = iterations;
}

void AllocateParticles(PhysicsWorld& world, int count) {
    WaitPhysicsStep(world);
    world.particles.assign(std::max(0, count), {});
}

void FreeParticles(PhysicsWorld& world) {
    WaitPhysicsStep(world);
    world.particles.clear();
}

bool AddParticleToWorld(PhysicsWorld& world, const Vec3& position, const Vec3& velocity, float mass,
                        bool replace) {
    WaitPhysicsStep(world);
    auto& particles = world.particles;
    auto slot = std::find_if(particles.begin(), particles.end(),
                             [](const PhysicsParticle& particle) { return !particle.active; });
    if (slot == particles.end() && replace) {
        slot = std::max_element(
            particles.begin(), particles.end(),
            [](const PhysicsParticle& a, const PhysicsParticle& b) { return a.age < b.age; });
        if (slot != particles.end() && !(slot->age > 0)) {
            slot = particles.end();
        }
    }
    if (slot == particles.end()) {
        return false;
    }
    slot->position = slot->startPosition = slot->endPosition = position;
    slot->force = {};
    slot->onGround = false; // the last one in this place may have been
    slot->velocity = velocity;
    slot->mass = mass;
    slot->age = 0;
    slot->active = true;
    slot->resting = false;
    slot->timeScale = world.particleSettings.timeScale;
    return true;
}
