#include "engine/physics/physics_2d_contacts.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "engine/physics/physics_2d_step.h"
#include "engine/physics/tests/bodies_2d.h"

namespace {

std::vector<Contact2D> ContactsOf(Body2D& a, Body2D& b, float reach = 0) {
    UpdateBodyFrame2D(a);
    UpdateBodyFrame2D(b);
    std::vector<Contact2D> contacts;
    Collide2D(a, b, {0, static_cast<int>(b.segments.size())}, reach, contacts);
    return contacts;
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
    const std::vector<Contact2D> contacts = ContactsOf(a, b);
    ASSERT_EQ(contacts.size(), 1u);
    ExpectNear(contacts[0].point, {1, 0});
    ExpectNear(contacts[0].normal, {-1, 0});
    EXPECT_EQ(contacts[0].depth, 0.5f);
    EXPECT_EQ(contacts[0].a, ~0);
    EXPECT_EQ(contacts[0].b, ~1);
    b.position = {2.1f, 0};
    EXPECT_TRUE(ContactsOf(a, b).empty());
    EXPECT_EQ(ContactsOf(a, b, 0.2f).size(), 1u);
    b.position = {};
    EXPECT_EQ(Vec2Length(ContactsOf(a, b)[0].normal), 1);
}

// On both sides of a segment, and at the corner of two as at one.
TEST(Contacts2D, BallAndSegments) {
    struct Case {
        Vec2 ball, point, normal;
        float depth;
    };
    for (const Case& c : {Case{{0.5f, 0.8f}, {0.5f, 0}, {0, 1}, 0.2f},
                          Case{{0.5f, -0.8f}, {0.5f, 0}, {0, -1}, 0.2f},
                          Case{{0.5f, -0.1f}, {0.5f, 0}, {0, 1}, 1.1f},
                          Case{{2.6f, 0.6f}, {2, 0}, {0.7071f, 0.7071f}, 0.1515f},
                          Case{{1, 0.8f}, {1, 0}, {0, 1}, 0.2f}}) {
        SCOPED_TRACE(testing::Message() << c.ball.x << " " << c.ball.y);
        Physics2DWorld world;
        Body2D& ball = AddDynamicBall2D(world, 1);
        Body2D& ground = AddStaticBody2D(world);
        Add2DSegment(ground, 2, 0, 1, 0);
        Add2DSegment(ground, 1, 0, 0, 0);
        ball.position = c.ball;
        const std::vector<Contact2D> contacts = ContactsOf(ball, ground);
        ASSERT_GE(contacts.size(), 1u);
        ExpectNear(contacts[0].point, c.point);
        ExpectNear(contacts[0].normal, c.normal);
        EXPECT_NEAR(contacts[0].depth, c.depth, 1e-3f);
        ball.position.y = 1.1f;
        EXPECT_TRUE(ContactsOf(ball, ground).empty());
    }
}

// The corners that reach into the other body, and the way they came.
TEST(Contacts2D, Outlines) {
    struct Case {
        const char* name;
        Vec2 place, halfSize; // of a body on a box of 1 x 1
        size_t count;
        Vec2 normal;
    };
    for (const Case& c : {Case{"on it", {0, 0.99f}, {0.5f, 0.5f}, 2, {0, 1}},
                          Case{"aside", {0.3f, 0.99f}, {0.5f, 0.5f}, 2, {0, 1}},
                          Case{"over its end", {0.97f, 0.99f}, {0.5f, 0.5f}, 2, {0, 1}},
                          Case{"beside it", {0.99f, 0.3f}, {0.5f, 0.5f}, 2, {1, 0}},
                          Case{"wider", {0, 0.69f}, {2, 0.2f}, 2, {0, 1}},
                          Case{"narrower", {0, 0.69f}, {0.1f, 0.2f}, 2, {0, 1}},
                          Case{"away", {1.01f, 1.01f}, {0.5f, 0.5f}, 0, {}}}) {
        SCOPED_TRACE(c.name);
        Physics2DWorld world;
        Body2D &a = AddDynamicBody2D(world), &b = AddDynamicBody2D(world);
        AddBox2D(a, c.halfSize);
        AddBox2D(b, {0.5f, 0.5f});
        a.position = c.place;
        const std::vector<Contact2D> contacts = ContactsOf(a, b);
        ASSERT_EQ(contacts.size(), c.count);
        for (const Contact2D& contact : contacts) {
            ExpectNear(contact.normal, c.normal);
            EXPECT_NEAR(contact.depth, 0.01f, 1e-3f);
        }
    }
}

// From behind bodies go through it.
TEST(Contacts2D, LinesHoldWhatIsInFront) {
    for (const float y : {0.45f, -0.3f, -0.49f}) {
        Physics2DWorld world;
        Body2D &box = AddDynamicBody2D(world), &ground = AddStaticBody2D(world);
        AddBox2D(box, {0.5f, 0.5f});
        Add2DSegment(ground, 5, 0, -5, 0);
        box.position.y = y;
        EXPECT_EQ(ContactsOf(box, ground).size(), y > 0 ? 2u : 0u) << y;
    }
}

// There the corner is beyond the ends of both slopes, and each holds it.
TEST(Contacts2D, CornersStayInHollows) {
    Physics2DWorld world;
    Body2D &box = AddDynamicBody2D(world), &hollow = AddStaticBody2D(world);
    AddBox2D(box, {0.5f, 0.5f});
    Add2DSegment(hollow, 20, 10, 0, 0);
    Add2DSegment(hollow, 0, 0, -20, 10);
    box.angle = std::numbers::pi_v<float> / 4;
    box.position.y = 0.7f; // its lowest corner is at -0.007
    EXPECT_EQ(ContactsOf(box, hollow).size(), 2u);
}
