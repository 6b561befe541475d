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

// The contacts without any knowledge of what is near.
size_t CountContacts(Physics2DWorld& world, const Body2D& a, const Body2D& b) {
    std::vector<Contact2D> crossings;
    for (const Segment2D& ofA : a.segments) {
        for (const Segment2D& ofB : b.segments) {
            Contact2D contact;
            if (IntersectSegments2D(ofA, ofB, contact)) {
                crossings.push_back(contact);
            }
        }
    }
    world.contacts.clear();
    Collide2D(world, a, b, {b.segments, crossings});
    return world.contacts.size();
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
    for (int step = 0; step < 50; step++) {
        for (const std::unique_ptr<Body2D>& body : world.dynamicBodies) {
            UpdateBodyFrame2D(*body);
            body->startPosition = body->position;
            body->position += body->velocity;
            body->angle += body->angularVelocity;
        }
        UpdateNeighbours2D(neighbours);
        for (int a = neighbours.staticCount; a < static_cast<int>(neighbours.bodies.size()); a++) {
            const std::span<const Neighbour2D> list = NeighboursOf2D(neighbours, a);
            EXPECT_TRUE(std::ranges::is_sorted(list, {}, &Neighbour2D::body));
            for (int b = 0; b < static_cast<int>(neighbours.bodies.size()); b++) {
                if (a == b) {
                    continue;
                }
                const Body2D &bodyA = *neighbours.bodies[a], &bodyB = *neighbours.bodies[b];
                const size_t expected = CountContacts(world, bodyA, bodyB);
                const auto neighbour = std::ranges::find(list, b, &Neighbour2D::body);
                world.contacts.clear();
                if (neighbour != list.end()) {
                    Collide2D(world, bodyA, bodyB, NearOf2D(neighbours, *neighbour));
                }
                EXPECT_EQ(world.contacts.size(), expected) << step << ": " << a << " and " << b;
                found += expected;
            }
        }
    }
    EXPECT_GT(found, 1000u);
}
