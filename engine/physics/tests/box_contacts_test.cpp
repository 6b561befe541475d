#include "engine/physics/box_contacts.h"

#include <gtest/gtest.h>

#include "engine/physics/pair_contacts.h"
#include "engine/physics/tests/bodies.h"

namespace {

struct Pair {
    std::unique_ptr<Prop> a, b;
    PhysicsWorld world;
    CollisionWorker worker;

    Pair(std::unique_ptr<Prop> first, std::unique_ptr<Prop> second)
        : a(std::move(first)), b(std::move(second)) {
        world.props = {a.get(), b.get()};
    }
    bool Touch(bool swapped = false, CollisionMode mode = CollisionMode::Contacts) {
        worker.contactPoints.clear();
        return DispatchCollisionPair(world, swapped ? 1 : 0, swapped ? 0 : 1, mode, worker);
    }
};

int CountNormals(const CollisionWorker& worker, const Vec3& normal) {
    int count = 0;
    for (const ContactPoint& contact : worker.contactPoints) {
        count += Vec3Length(contact.normal - normal) < 1e-5f ? 1 : 0;
    }
    return count;
}

TEST(BoxContacts, BoxesThatOverlap) {
    Pair pair(MakeBoxBody({}, {2, 2, 2}), MakeBoxBody({1.5f, 0.2f, 0.1f}, {2, 2, 2}));
    EXPECT_TRUE(pair.Touch());
    // All four corners of what the faces share, though only one corner of each box is in the other.
    EXPECT_EQ(pair.worker.contactPoints.size(), 4u);
    EXPECT_EQ(CountNormals(pair.worker, {-1, 0, 0}), 4);
    for (const ContactPoint& contact : pair.worker.contactPoints) {
        EXPECT_NEAR(contact.gap.value_or(0), -0.5f, 1e-5f);
        EXPECT_NEAR(std::abs(contact.point.y - 0.1f), 0.9f, 1e-5f);
        EXPECT_NEAR(std::abs(contact.point.z - 0.05f), 0.95f, 1e-5f);
    }
    EXPECT_TRUE(pair.Touch(true));
    EXPECT_EQ(CountNormals(pair.worker, {1, 0, 0}), 4); // the other way for the other box
    EXPECT_TRUE(pair.Touch(false, CollisionMode::Test));
    EXPECT_TRUE(pair.worker.contactPoints.empty());
}

TEST(BoxContacts, BoxesApart) {
    struct Case {
        Vec3 position, size;
        bool touches;
    };
    for (const Case& c : {Case{{2.5f, 0, 0}, {2, 2, 2}, false},
                          Case{{2, 0, 0}, {2, 2, 2}, false},          // they only touch
                          Case{{0, 0, 0}, {0.5f, 0.5f, 0.5f}, false}, // one inside the other
                          Case{{0, 1.9f, 0}, {2, 2, 2}, true}}) {     // exactly on top
        Pair pair(MakeBoxBody({}, {2, 2, 2}), MakeBoxBody(c.position, c.size));
        EXPECT_EQ(pair.Touch(), c.touches) << c.position.x << " " << c.position.y;
        EXPECT_EQ(pair.Touch(true), c.touches) << c.position.x << " " << c.position.y;
    }
}

TEST(BoxContacts, SphereOnBox) {
    struct Case {
        Vec3 centre;
        float radius;
        std::vector<Vec3> points;
    };
    for (const Case& c : {Case{{0.3f, 1.4f, 0.2f}, 0.5f, {{0.3f, 1, 0.2f}}},
                          Case{{1.3f, 1.3f, 0.2f}, 0.5f, {{1, 1, 0.4646f}, {1, 1, -0.0646f}}},
                          Case{{0, 0.9f, 0}, 0.5f, {{0, 0.4f, 0}}},
                          Case{{0.5f, 0.5f, 0.5f}, 0.2f, {}}}) { // wholly inside
        Pair pair(MakeBoxBody({}, {2, 2, 2}), MakeSphereBody(c.centre, c.radius));
        for (const bool sphereFirst : {false, true}) {
            EXPECT_EQ(pair.Touch(sphereFirst), !c.points.empty());
            ASSERT_EQ(pair.worker.contactPoints.size(), c.points.size());
            for (const ContactPoint& contact : pair.worker.contactPoints) {
                float nearest = 1;
                for (const Vec3& point : c.points) {
                    nearest = std::min(nearest, Vec3Length(contact.point - point));
                }
                EXPECT_LT(nearest, 1e-3f);
                // Away from the sphere, or towards it when the contact is the sphere's own.
                const float away = Vec3Dot(contact.normal, contact.point - c.centre);
                EXPECT_EQ(away < 0, sphereFirst);
                EXPECT_EQ(contact.other, sphereFirst ? 0 : 1);
            }
        }
    }
}

TEST(PairContacts, Spheres) {
    Pair pair(MakeSphereBody({}, 1), MakeSphereBody({1.5f, 0, 0}, 1));
    ASSERT_TRUE(pair.Touch());
    EXPECT_EQ(pair.worker.contactPoints[0].point, (Vec3{1, 0, 0}));
    EXPECT_EQ(pair.worker.contactPoints[0].normal, (Vec3{-1, 0, 0}));
    ASSERT_TRUE(pair.Touch(true));
    EXPECT_EQ(pair.worker.contactPoints[0].point, (Vec3{0.5f, 0, 0}));
    pair.b->position.x = 2;
    EXPECT_FALSE(pair.Touch());

    // At the same place they still part, each its own way.
    pair.b->position = {};
    ASSERT_TRUE(pair.Touch());
    const Vec3 normal = pair.worker.contactPoints[0].normal;
    ASSERT_TRUE(pair.Touch(true));
    EXPECT_EQ(pair.worker.contactPoints[0].normal, -normal);
    pair.b->shapeKind = PropShape::None;
    EXPECT_FALSE(pair.Touch());
}

} // namespace
