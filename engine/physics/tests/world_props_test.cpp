#include "engine/physics/world_props.h"

#include <gtest/gtest.h>

#include "engine/physics/links.h"
#include "engine/physics/tests/bodies.h"

namespace {

TEST(WorldProps, SupportFollowsChanges) {
    PhysicsWorld world;
    const auto apart = MakeSphereBody({50, 0, 0}, 9);
    const auto small = MakeSphereBody({1, 0, 0}, 1);
    const auto large = MakeSphereBody({0, 3, 0}, 3);
    const auto equal = MakeSphereBody({0, -3, 0}, 3);
    const auto added = MakeSphereBody({}, 1);
    for (Prop* prop : {apart.get(), small.get(), large.get(), equal.get(), added.get()}) {
        ASSERT_TRUE(AddDynamicPropToWorld(world, *prop));
    }
    EXPECT_FALSE(AddDynamicPropToWorld(world, *added));
    EXPECT_EQ(added->support, 2); // the first of the largest that it touches

    RemovePropFromWorld(world, *apart); // the last takes its number
    EXPECT_EQ(added->listIndex, 0);
    EXPECT_EQ(added->support, 2);
    RemovePropFromWorld(world, *large);
    EXPECT_EQ(added->support, -1);
    EXPECT_FALSE(IsPropInWorld(world, *large));
    EXPECT_EQ(world.props, (std::vector<Prop*>{added.get(), small.get(), equal.get()}));

    world.maximumProps = 3;
    EXPECT_FALSE(AddDynamicPropToWorld(world, *large));
}

TEST(WorldProps, LinksGoWithTheirProp) {
    PhysicsWorld world;
    const auto a = MakeSphereBody({}, 1), b = MakeSphereBody({3, 0, 0}, 1),
               c = MakeSphereBody({6, 0, 0}, 1);
    for (Prop* prop : {a.get(), b.get(), c.get()}) {
        ASSERT_TRUE(AddDynamicPropToWorld(world, *prop));
    }
    PhysicsLink& link = NewJointLink(world, *a, *b, {1.5f, 0, 0}, {-1.5f, 0, 0});
    AppendJointLink(*link.chain, *b, *c, {1.5f, 0, 0}, {-1.5f, 0, 0});
    RemovePropFromWorld(world, *a);
    EXPECT_EQ(world.links[0]->links.size(), 1u);
    EXPECT_TRUE(b->linked);
    RemovePropFromWorld(world, *c);
    EXPECT_TRUE(world.links[0]->links.empty());
    EXPECT_FALSE(b->linked); // it falls freely again
}

} // namespace
