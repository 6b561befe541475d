#include "engine/physics/link_solver.h"

#include <gtest/gtest.h>

#include <cmath>

#include "engine/physics/links.h"
#include "engine/physics/physics_step.h"
#include "engine/physics/tests/bodies.h"
#include "engine/physics/world_props.h"

namespace {

struct Bodies {
    std::vector<std::unique_ptr<Prop>> props;
    PhysicsWorld world;

    // In a row along x, two apart.
    explicit Bodies(int count) {
        world.timeStep = 0.035f;
        world.staticIterations = 1;
        for (int i = 0; i < count; i++) {
            props.push_back(MakeSphereBody({2.0f * static_cast<float>(i), -50, 0}, 0.5f));
            EXPECT_TRUE(AddDynamicPropToWorld(world, *props.back()));
        }
    }
    void Run(int steps) {
        for (int i = 0; i < steps; i++) {
            RunPhysicsStep(world);
        }
    }
    // The widest gap between the points of a link.
    float LargestGap() const {
        float largest = 0;
        for (const auto& chain : world.links) {
            for (const auto& link : chain->links) {
                const Vec3 a = Transformed(link->anchorA, link->propA->collisionMatrix);
                const Vec3 b = link->propB != nullptr
                                   ? Transformed(link->anchorB, link->propB->collisionMatrix)
                                   : link->worldPoint;
                largest = std::max(largest, Vec3Length(a - b));
            }
        }
        return largest;
    }
};

constexpr Vec3 right = {1, 0, 0}, left = {-1, 0, 0};

TEST(LinkSolver, ChainsHangTogether) {
    for (const LinkKind kind : {LinkKind::Joint, LinkKind::Point, LinkKind::Hinge}) {
        Bodies bodies(8);
        PhysicsWorld& world = bodies.world;
        const Vec3 axis = {0, 0, 1};
        PhysicsLink& head =
            kind == LinkKind::Hinge
                ? NewFixedHingeLink(world, {-1, -50, 0}, *bodies.props[0], left, axis)
                : NewFixedLink(world, {-1, -50, 0}, *bodies.props[0], left);
        for (int i = 1; i < 8; i++) {
            Prop &a = *bodies.props[i - 1], &b = *bodies.props[i];
            if (kind == LinkKind::Joint) {
                AppendJointLink(head, a, b, right, left);
            } else if (kind == LinkKind::Point) {
                AppendPointLink(head, a, b, right, left);
            } else {
                AppendHingeLink(head, a, b, right, left, axis, axis);
            }
        }
        float largestGap = 0, farthestAside = 0;
        for (int i = 0; i < 300; i++) {
            bodies.Run(1);
            largestGap = std::max(largestGap, bodies.LargestGap());
            farthestAside = std::max(farthestAside, std::abs(bodies.props[7]->position.z));
        }
        EXPECT_LT(largestGap, 0.05f) << static_cast<int>(kind);
        EXPECT_LT(farthestAside, 0.01f) << static_cast<int>(kind);
        EXPECT_GT(bodies.props[7]->position.y, -48) << static_cast<int>(kind); // it swung down
    }
}

// Hinges let a pair tumble as one, in any direction.
TEST(LinkSolver, HingedPairTumbles) {
    Bodies bodies(2);
    bodies.world.gravity = 0;
    NewHingeLink(bodies.world, *bodies.props[0], *bodies.props[1], right, left, {0, 0, 1},
                 {0, 0, 1});
    for (int i = 0; i < 2; i++) { // about x and y, together
        bodies.props[i]->angularVelocity = {1, 1, 0};
        bodies.props[i]->velocity = Cross({1, 1, 0}, i == 0 ? left : right);
    }
    bodies.Run(30);
    for (int i = 0; i < 2; i++) {
        EXPECT_GT(Vec3Length(bodies.props[i]->angularVelocity), 0.9f);
    }
    EXPECT_LT(bodies.LargestGap(), 0.02f);
}

// Loops, doubled links and bodies linked to themselves have equations that follow from others.
TEST(LinkSolver, SurvivesDependentLinks) {
    Bodies bodies(4);
    PhysicsLink& head = NewFixedLink(bodies.world, {-1, -50, 0}, *bodies.props[0], left);
    AppendFixedLink(head, {-1, -50, 0}, *bodies.props[0], left);
    for (int i = 1; i < 4; i++) {
        AppendJointLink(head, *bodies.props[i - 1], *bodies.props[i], right, left);
        AppendPointLink(head, *bodies.props[i - 1], *bodies.props[i], right, left);
    }
    AppendJointLink(head, *bodies.props[3], *bodies.props[0], {-5, 0, 0}, right);
    AppendPointLink(head, *bodies.props[2], *bodies.props[2], {}, {});
    bodies.Run(300);
    for (const auto& prop : bodies.props) {
        EXPECT_LT(Vec3Length(prop->velocity), 50);
        EXPECT_LT(Vec3Length(prop->position - Vec3{0, -50, 0}), 12);
    }
    EXPECT_LT(bodies.LargestGap(), 0.2f);
}

// A spring draws its bodies back after a push.
TEST(LinkSolver, Springs) {
    for (const bool fixed : {false, true}) {
        Bodies bodies(2);
        bodies.world.gravity = 0;
        if (fixed) {
            NewFixedSpringLink(bodies.world, {1, -50, 0}, *bodies.props[0], right, 0.5f);
        } else {
            NewSpringLink(bodies.world, *bodies.props[0], *bodies.props[1], right, left, 0.5f);
        }
        bodies.props[0]->position.x = -1; // torn apart
        const float gap = 1;
        bodies.Run(200);
        EXPECT_LT(bodies.LargestGap(), gap * 0.5f) << fixed;
        EXPECT_LT(Vec3Length(bodies.props[0]->position - Vec3{0, -50, 0}), 2) << fixed;
    }
}

} // namespace
