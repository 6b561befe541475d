#include "engine/physics/physics_2d_step.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

namespace {

Physics2DWorld MakeWorld(float gravity, int iterations) {
    Physics2DWorld world;
    world.gravity = gravity;
    world.iterations = iterations;
    return world;
}

// Stops what comes from above.
Body2D& AddFloor(Physics2DWorld& world, float halfWidth, float y) {
    Body2D& floor = AddStaticBody2D(world);
    Add2DSegment(floor, halfWidth, 0, -halfWidth, 0);
    floor.position.y = y;
    return floor;
}

void AddBox(Body2D& body, float half) {
    Add2DSegment(body, -half, -half, half, -half);
    Add2DSegment(body, half, -half, half, half);
    Add2DSegment(body, half, half, -half, half);
    Add2DSegment(body, -half, half, -half, -half);
}

} // namespace
