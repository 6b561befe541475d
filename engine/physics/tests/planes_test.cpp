#include "engine/physics/planes.h"

#include <gtest/gtest.h>

#include "engine/physics/tests/bodies.h"

namespace {

TEST(Planes, Equations) {
    PhysicsWorld world;
    EXPECT_TRUE(AddPlaneToWorld(world, 0, 2, 0, -4, 0.3f, 0.2f));
    EXPECT_EQ(world.planes[0].equation, (Vec4{0, 1, 0, -2}));
    EXPECT_TRUE(AddWaterPlaneToWorld(world, 0, 1, 0, 0, 5, 0.3f));
    EXPECT_EQ(world.planes[1].response, -5);
    EXPECT_FALSE(AddPlaneToWorld(world, 0, 0, 0, 1, 0.3f, 0.2f));
    EXPECT_EQ(world.planes.size(), 2u);
}

TEST(Planes, Contacts) {
    struct Case {
        std::unique_ptr<Prop> body;
        float envelope;
        std::vector<float> depths;
    };
    std::vector<Case> cases;
    cases.push_back({MakeSphereBody({0, 0.25f, 0}, 1), 0, {0.75f}});
    cases.push_back({MakeSphereBody({0, 1.5f, 0}, 1), 0, {}});
    cases.push_back({MakeSphereBody({0, 1.5f, 0}, 1), 0.6f, {0.1f}});
    cases.push_back({MakeBoxBody({0, 0.9f, 0}, {2, 2, 2}), 0, {0.1f, 0.1f, 0.1f, 0.1f}});
    // Of a mesh the edges count that go through the plane: four sides, and four diagonals.
    cases.push_back(
        {MakeBoxBody({0, 0.9f, 0}, {2, 2, 2}, PropShape::Mesh), 0, std::vector<float>(8, 0.1f)});
    cases.push_back({MakeBoxBody({0, 1.1f, 0}, {2, 2, 2}, PropShape::Mesh), 0, {}});
    for (const Case& c : cases) {
        PhysicsWorld world;
        ASSERT_TRUE(AddPlaneToWorld(world, 0, 1, 0, 0, 0.3f, 0.3f));
        world.props = {c.body.get()};
        CollisionWorker worker;
        worker.envelope = c.envelope;
        EXPECT_EQ(CollidePropWithPlane(world, 0, 0, CollisionMode::Contacts, worker),
                  !c.depths.empty());
        ASSERT_EQ(worker.contactPoints.size(), c.depths.size());
        for (size_t i = 0; i < c.depths.size(); i++) {
            EXPECT_NEAR(worker.contactPoints[i].depth, c.depths[i], 1e-5f);
            EXPECT_EQ(worker.contactPoints[i].normal, (Vec3{0, 1, 0}));
        }
    }
}

} // namespace
