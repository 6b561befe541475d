#include "engine/physics/physics_2d_neighbours.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <random>

#include "engine/physics/physics_2d_step.h"

namespace {

void AddTriangle(Body2D& body) {
    Add2DSegment(body, -0.5f, -0.5f, 0.5f, -0.5f);
    Add2DSegment(body, 0.5f, -0.5f, 0, 0.5f);
    Add2DSegment(body, 0, 0.5f, -0.5f, -0.5f);
}

} // namespace

// Bodies drift through each other at very different speeds; one is nowhere.
TEST(Neighbours2D, FindTheSameContactsAsTestingAllPairs) {
    std::mt19937 random(5);
    const auto number = [&](float range) {
        return (static_cast<float>(random() % 2001) / 1000 - 1) * range;
    };
    Physics2DWorld world;
    Body2D& ground = AddStaticBody2D(world);
    for (int i = 0; i < 20; i++) {
        const float x = static_cast<float>(i) - 10;
        Add2DSegment(ground, x + 1, std::sin(x + 1), x, std::sin(x));
    }
    AddTriangle(AddStaticBody2D(world));
    for (int i = 0; i < 60; i++) {
        Body2D& body =
            i % 2 == 0 ? AddDynamicBall2D(world, 0.3f + number(0.2f)) : AddDynamicBody2D(world);
        if (i % 2 == 1) {
            AddTriangle(body);
        }
        body.position = {number(9), number(3)};
        body.velocity = {number(0.1f), i % 10 == 0 ? number(2) : number(0.01f)};
        body.angularVelocity = number(0.3f);
    }
    world.dynamicBodies[7]->position.x = std::numeric_limits<float>::quiet_NaN();
    UpdateBodyFrame2D(*world.staticBodies[0]);
    UpdateBodyFrame2D(*world.staticBodies[1]);
    Neighbours2D neighbours;
    StartNeighbours2D(neighbours, world);

    size_t found = 0;
    std::vector<Contact2D> expected, contacts;
    for (int step = 0; step < 50; step++) {
        for (const std::unique_ptr<Body2D>& body : world.dynamicBodies) {
            body->position += body->velocity;
            body->angle += body->angularVelocity;
            UpdateBodyFrame2D(*body);
        }
        UpdateNeighbours2D(neighbours, 1);
        const int count = static_cast<int>(neighbours.bodies.size());
        for (int a = neighbours.staticCount; a < count; a++) {
            const std::span<const Neighbour2D> list = NeighboursOf2D(neighbours, a);
            EXPECT_TRUE(std::ranges::is_sorted(list, {}, &Neighbour2D::body));
            for (int b = 0; b < count; b++) {
                if (b >= neighbours.staticCount && b <= a) {
                    continue;
                }
                const Body2D &bodyA = *neighbours.bodies[a], &bodyB = *neighbours.bodies[b];
                expected.clear();
                Collide2D(bodyA, bodyB, {0, static_cast<int>(bodyB.segments.size())}, 0, expected);
                const auto neighbour = std::ranges::find(list, b, &Neighbour2D::body);
                contacts.clear();
                if (neighbour != list.end()) {
                    Collide2D(bodyA, bodyB, neighbour->segments, 0, contacts);
                }
                EXPECT_EQ(contacts.size(), expected.size()) << step << ": " << a << " and " << b;
                found += expected.size();
            }
        }
    }
    EXPECT_GT(found, 1000u);
}
