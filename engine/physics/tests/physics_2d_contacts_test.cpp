#include "engine/physics/physics_2d_contacts.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

namespace {

Segment2D Segment(Vec2 from, Vec2 to) {
    return {.world1 = from, .world2 = to};
}

void ExpectNear(Vec2 a, Vec2 b) {
    EXPECT_NEAR(a.x, b.x, 1e-4f);
    EXPECT_NEAR(a.y, b.y, 1e-4f);
}

} // namespace

TEST(Contacts2D, Balls) {
    Physics2DWorld world;
    Body2D &a = AddDynamicBall2D(world, 1), &b = AddDynamicBall2D(world, 1);
    b.position = {1.5f, 0};
    ASSERT_TRUE(Collide2D(world, a, b, {}));
    ExpectNear(world.contacts[0].point, {1, 0});
    ExpectNear(world.contacts[0].normal, {-1, 0});
    EXPECT_EQ(world.contacts[0].depth, 0.5f);
    EXPECT_EQ(world.contacts[0].other, ~1);
    b.position = {2, 0};
    EXPECT_FALSE(Collide2D(world, a, b, {}));

    // At one point they part in opposite directions.
    b.position = {};
    world.contacts.clear();
    ASSERT_TRUE(Collide2D(world, a, b, {}) && Collide2D(world, b, a, {}));
    EXPECT_EQ(world.contacts[0].normal.y, -world.contacts[1].normal.y);
    EXPECT_EQ(std::fabs(world.contacts[0].normal.y), 1);
}

// Only where the edge of the ball crosses a segment.
TEST(Contacts2D, BallAndSegments) {
    struct Case {
        Segment2D segment;
        std::vector<Vec2> points;
    };
    const float half = 0.8660254f, nan = std::numeric_limits<float>::quiet_NaN();
    for (const Case& c :
         {Case{Segment({-2, 0.5f}, {2, 0.5f}), {{half, 0.5f}, {-half, 0.5f}}},
          Case{Segment({0, 0}, {0, 3}), {{0, 1}}}, Case{Segment({-0.5f, 0}, {0.5f, 0}), {}},
          Case{Segment({-2, 1.5f}, {2, 1.5f}), {}}, Case{Segment({1, 0}, {1, 0}), {}},
          Case{Segment({nan, 0}, {1, 0}), {}}}) {
        Physics2DWorld world;
        Body2D &ball = AddDynamicBall2D(world, 1), &wall = AddDynamicBody2D(world);
        wall.radius = 10;
        wall.segments = {c.segment};
        const size_t count = c.points.size();
        EXPECT_EQ(Collide2D(world, ball, wall, {.segments = wall.segments}), count > 0);
        EXPECT_EQ(Collide2D(world, wall, ball, {}), count > 0);
        ASSERT_EQ(world.contacts.size(), 2 * count);
        for (size_t i = 0; i < count; i++) {
            ExpectNear(world.contacts[i].point, c.points[i]);
            ExpectNear(world.contacts[i].normal, c.points[i] * -1); // to the ball
            ExpectNear(world.contacts[count + i].normal, c.points[i]);
        }
    }
}

TEST(Contacts2D, CrossingSegments) {
    Contact2D contact;
    ASSERT_TRUE(IntersectSegments2D(Segment({0, -1}, {0, 1}), Segment({-1, 0}, {1, 0}), contact));
    EXPECT_EQ(contact.point, Vec2(0, 0));
    EXPECT_EQ(contact.normal, Vec2(0, 1));
    EXPECT_EQ(contact.depth, 1);
    ASSERT_TRUE(IntersectSegments2D(Segment({1, 3}, {1, 0}), Segment({4, 0}, {0, 0}), contact));
    EXPECT_EQ(contact.point, Vec2(1, 0));
    EXPECT_EQ(contact.normal, Vec2(0, -1));
    EXPECT_EQ(contact.depth, 3);

    const Segment2D flat = Segment({-1, 0}, {1, 0});
    for (const Segment2D& other :
         {Segment({-1, 0}, {1, 0}), Segment({-1, 1}, {1, 1}), Segment({0, 1}, {0, 2}),
          Segment({2, -1}, {2, 1}), Segment({0, 0}, {0, 0})}) {
        EXPECT_FALSE(IntersectSegments2D(flat, other, contact));
        EXPECT_FALSE(IntersectSegments2D(other, flat, contact));
    }
}
