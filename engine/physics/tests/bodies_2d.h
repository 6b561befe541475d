#pragma once

// Bodies of the plane for tests.

#include "engine/physics/physics_2d.h"

inline void AddBox2D(Body2D& body, Vec2 halfSize) {
    const auto [x, y] = halfSize;
    Add2DSegment(body, -x, -y, x, -y);
    Add2DSegment(body, x, -y, x, y);
    Add2DSegment(body, x, y, -x, y);
    Add2DSegment(body, -x, y, -x, -y);
}

// Stops what comes from above.
inline Body2D& AddFloor2D(Physics2DWorld& world, float halfWidth, float y = 0) {
    Body2D& floor = AddStaticBody2D(world);
    Add2DSegment(floor, halfWidth, 0, -halfWidth, 0);
    floor.position.y = y;
    return floor;
}
