#include "engine/physics/segment_tests.h"

#include <gtest/gtest.h>

#include "engine/physics/planes.h"
#include "engine/physics/static_meshes.h"
#include "engine/physics/tests/bodies.h"
#include "engine/physics/world_props.h"

namespace {

struct Way {
    const char* name;
    Vec3 from, to;
    bool hits;
    Vec3 point, normal;
};

constexpr Vec3 up = {0, -1, 0};

template <typename Test>
void Check(std::initializer_list<Way> ways, ContactKind kind, const Test& test) {
    for (const Way& way : ways) {
        CollisionWorker worker;
        EXPECT_EQ(test(way, CollisionMode::Test, worker), way.hits) << way.name;
        EXPECT_TRUE(worker.contactPoints.empty()) << way.name;
        EXPECT_EQ(test(way, CollisionMode::Contacts, worker), way.hits) << way.name;
        ASSERT_EQ(worker.contactPoints.size(), way.hits ? 1u : 0u) << way.name;
        for (const ContactPoint& contact : worker.contactPoints) {
            EXPECT_LT(Vec3Length(contact.point - way.point), 1e-4f) << way.name;
            EXPECT_LT(Vec3Length(contact.normal - way.normal), 1e-4f) << way.name;
            EXPECT_EQ(contact.kind, kind) << way.name;
            EXPECT_EQ(contact.other, 0) << way.name;
            EXPECT_EQ(contact.depth, 0) << way.name;
        }
    }
}

TEST(SegmentTests, Planes) {
    PhysicsWorld world;
    ASSERT_TRUE(AddPlaneToWorld(world, 0, -1, 0, 0, 0.3f, 0.3f));
    Check({{"through", {1, -1, 0}, {1, 3, 0}, true, {1, 0, 0}, up},
           {"from below", {1, 3, 0}, {1, -1, 0}, true, {1, 0, 0}, up},
           {"ends on it", {1, -1, 0}, {1, 0, 0}, false, {}, {}}},
          ContactKind::Plane, [&](const Way& way, CollisionMode mode, CollisionWorker& worker) {
              return SegmentPlaneContact(world, way.from, way.to, 0, mode, worker);
          });
}

TEST(SegmentTests, StaticMeshes) {
    PhysicsWorld world;
    const auto ground = MakeGround(10);
    ASSERT_NE(AddStaticMeshToWorld(world, *ground, 0.3f, 0.3f), nullptr);
    RefreshStaticMeshCollider(world.staticMeshes[0]);
    Check(
        {{"through", {2, -1, 1}, {2, 1, 1}, true, {2, 0, 1}, up},
         {"from below", {2, 1, 1}, {2, -1, 1}, false, {}, {}},
         {"beside it", {8, -1, 1}, {8, 1, 1}, false, {}, {}},
         {"stands close", {2, -0.04f, 1}, {2, -0.04f, 1}, true, {2, 0, 1}, up},
         {"stands farther", {2, -0.06f, 1}, {2, -0.06f, 1}, false, {}, {}}},
        ContactKind::StaticMesh, [&](const Way& way, CollisionMode mode, CollisionWorker& worker) {
            return SegmentStaticMeshContact(way.from, way.to, world.staticMeshes[0], mode, worker);
        });
}

TEST(SegmentTests, Props) {
    const std::initializer_list<Way> common = {
        {"from above", {5, -3, 5}, {5, 5, 5}, true, {5, 4, 5}, up},
        {"too short", {5, -3, 5}, {5, 3, 5}, false, {}, {}},
        {"beside it", {7, -3, 5}, {7, 9, 5}, false, {}, {}},
        {"from inside", {5, 5, 5}, {5, 5.1f, 5}, false, {}, {}},
    };
    for (const PropShape shape : {PropShape::Sphere, PropShape::TreeBox, PropShape::Mesh}) {
        SCOPED_TRACE(static_cast<int>(shape));
        PhysicsWorld world;
        const auto prop = shape == PropShape::Sphere ? MakeSphereBody({5, 5, 5}, 1)
                                                     : MakeBoxBody({5, 5, 5}, {2, 2, 2}, shape);
        ASSERT_TRUE(AddDynamicPropToWorld(world, *prop));
        const auto test = [&](const Way& way, CollisionMode mode, CollisionWorker& worker) {
            return SegmentPropContact(world, way.from, way.to, 0, mode, worker);
        };
        Check(common, ContactKind::Prop, test);
        if (shape != PropShape::Sphere) { // within the sphere around it
            Check({{"past a corner", {6.2f, 4, 5}, {6.2f, 6, 5}, false, {}, {}}}, ContactKind::Prop,
                  test);
        }
    }
    EXPECT_TRUE(SegmentSphereTest({0.5f, 0, 0}, {5, 0, 0}, {}, 1)); // begins inside
    EXPECT_TRUE(SegmentSphereTest({-5, 0, 0}, {5, 0, 0}, {}, 1));
    EXPECT_FALSE(SegmentSphereTest({2, 0, 0}, {5, 0, 0}, {}, 1));
}

} // namespace
