#include "engine/physics/link_solver.h"

#include <gtest/gtest.h>

#include <cmath>

#include "engine/physics/links.h"
#include "engine/physics/physics_step.h"
#include "engine/physics/tests/bodies.h"
#include "engine/physics/world_props.h"

namespace {

constexpr Vec3 right = {1, 0, 0}, left = {-1, 0, 0}, front = {0, 0, 1}, back = {0, 0, -1};

struct Bodies {
    std::vector<std::unique_ptr<Prop>> props;
    PhysicsWorld world;

    // In rows along x and z, two apart.
    explicit Bodies(int count, int rows = 1) {
        world.timeStep = 0.035f;
        world.staticIterations = 1;
        for (int i = 0; i < count * rows; i++) {
            const Vec3 position = {2.0f * static_cast<float>(i % count), -50,
                                   2.0f * static_cast<float>(i / count)};
            props.push_back(MakeSphereBody(position, 0.5f));
            EXPECT_TRUE(AddDynamicPropToWorld(world, *props.back()));
        }
    }
    Prop& operator[](int i) { return *props[i]; }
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
                Mat4 place;
                const Vec3 a = Transformed(link->anchorA, GetPropMatrix(*link->propA, place));
                const Vec3 b = link->propB != nullptr
                                   ? Transformed(link->anchorB, GetPropMatrix(*link->propB, place))
                                   : link->worldPoint;
                largest = std::max(largest, Vec3Length(a - b));
            }
        }
        return largest;
    }
    // Of motion and height. Links may only take from it.
    double Energy() const {
        double energy = 0;
        for (const auto& prop : props) {
            energy += prop->mass *
                      (0.5 * Vec3LengthSquared(prop->velocity) - world.gravity * prop->position.y);
        }
        return energy;
    }
};

void Join(PhysicsLink& head, LinkKind kind, Prop& a, Prop& b, const Vec3& anchorA,
          const Vec3& anchorB) {
    if (kind == LinkKind::Joint) {
        AppendJointLink(*head.chain, a, b, anchorA, anchorB);
    } else if (kind == LinkKind::Point) {
        AppendPointLink(*head.chain, a, b, anchorA, anchorB);
    } else {
        AppendHingeLink(*head.chain, a, b, anchorA, anchorB, front, front);
    }
}

// It hangs by one end, and may close to a ring.
void MakeChain(Bodies& bodies, LinkKind kind, bool closed) {
    const int count = static_cast<int>(bodies.props.size());
    PhysicsLink& head = NewFixedLink(bodies.world, {-1, -50, 0}, bodies[0], left);
    for (int i = 1; i < count; i++) {
        Join(head, kind, bodies[i - 1], bodies[i], right, left);
    }
    if (closed) {
        Join(head, kind, bodies[count - 1], bodies[0],
             bodies[0].position - bodies[count - 1].position, {});
    }
}

// Links of scripts: each body begins a chain of its own.
void MakeChainOfChains(Bodies& bodies, LinkKind kind, bool /*closed*/) {
    NewFixedLink(bodies.world, {-1, -50, 0}, bodies[0], left);
    for (size_t i = 1; i < bodies.props.size(); i++) {
        Prop &a = *bodies.props[i - 1], &b = *bodies.props[i];
        if (kind == LinkKind::Joint) {
            NewJointLink(bodies.world, a, b, right, left);
        } else {
            NewPointLink(bodies.world, a, b, right, left);
        }
    }
}

void MakeNet(Bodies& bodies, LinkKind kind, bool /*closed*/) {
    const int side = static_cast<int>(std::sqrt(bodies.props.size()));
    PhysicsLink& head = NewFixedLink(bodies.world, bodies[0].position, bodies[0], {});
    AppendFixedLink(*head.chain, bodies[side - 1].position, bodies[side - 1], {});
    for (int i = 0; i < side * side; i++) {
        if (i % side != 0) {
            Join(head, kind, bodies[i - 1], bodies[i], right, left);
        }
        if (i >= side) {
            Join(head, kind, bodies[i - side], bodies[i], front, back);
        }
    }
}

TEST(LinkSolver, WhatHangsSwingsSteadily) {
    struct Case {
        const char* name;
        void (*make)(Bodies&, LinkKind, bool);
        LinkKind kind;
        int count = 8, rows = 1;
        bool closed = false;
        float timeStep = 0.035f;
        int iterations = 10;
    };
    const Case cases[] = {
        {"joints", MakeChain, LinkKind::Joint},
        {"points", MakeChain, LinkKind::Point},
        {"hinges", MakeChain, LinkKind::Hinge},
        {"ring", MakeChain, LinkKind::Point, 8, 1, true},
        {"chains", MakeChainOfChains, LinkKind::Joint},
        {"net of joints", MakeNet, LinkKind::Joint, 5, 5},
        {"net of points", MakeNet, LinkKind::Point, 5, 5},
        {"one sub-step", MakeChain, LinkKind::Point, 8, 1, false, 0.035f, 1},
        {"long steps", MakeChain, LinkKind::Joint, 8, 1, false, 0.5f},
    };
    for (const Case& c : cases) {
        Bodies bodies(c.count, c.rows);
        bodies.world.timeStep = c.timeStep;
        bodies.world.iterations = c.iterations;
        c.make(bodies, c.kind, c.closed);
        const bool slow = c.timeStep < 0.1f;
        const double start = bodies.Energy();
        const float startY = bodies.props.back()->position.y;
        double most = start;
        float largestGap = 0;
        for (int i = 0; i < 300; i++) {
            bodies.Run(1);
            most = std::max(most, bodies.Energy());
            largestGap = std::max(largestGap, bodies.LargestGap());
        }
        EXPECT_LT(largestGap, slow ? 0.02f : 0.5f) << c.name;
        EXPECT_LT(most, start + (slow ? 20 : 200)) << c.name;
        if (!c.closed) {
            EXPECT_GT(bodies.props.back()->position.y, startY + 1) << c.name; // it swung down
        }
    }
}

// A pendulum doesn't stop where it turns round, but hanging down.
TEST(LinkSolver, PendulumSleepsAtItsLowest) {
    for (const float damping : {0.0f, 0.05f}) {
        Bodies bodies(1);
        Prop& bob = bodies[0];
        bob.angularDamping = damping;
        NewFixedLink(bodies.world, {-1, -50, 0}, bob, left);
        int turns = 0;
        float lastX = bob.position.x;
        for (int i = 0; i < 1000; i++) {
            bodies.Run(1);
            turns += (lastX + 1) * (bob.position.x + 1) < 0 ? 1 : 0;
            lastX = bob.position.x;
        }
        EXPECT_EQ(bob.resting, damping > 0);
        if (damping > 0) {
            EXPECT_NEAR(bob.position.x, -1, 0.02f);
            EXPECT_NEAR(bob.position.y, -49, 0.02f);
            bob.force = {0.5f, 0, 0}; // a push starts it again
            bodies.Run(5);
            EXPECT_GT(Vec3Length(bob.velocity), 0.1f);
        } else {
            EXPECT_GT(turns, 20);
        }
    }
}

// Hinges let a pair tumble as one, in any direction.
TEST(LinkSolver, HingedPairTumbles) {
    Bodies bodies(2);
    bodies.world.gravity = 0;
    NewHingeLink(bodies.world, bodies[0], bodies[1], right, left, front, front);
    for (int i = 0; i < 2; i++) { // about x and y, together
        bodies[i].angularVelocity = {1, 1, 0};
        bodies[i].velocity = Cross({1, 1, 0}, i == 0 ? left : right);
    }
    bodies.Run(30);
    for (int i = 0; i < 2; i++) {
        EXPECT_GT(Vec3Length(bodies[i].angularVelocity), 0.9f);
    }
    EXPECT_LT(bodies.LargestGap(), 0.02f);
}

// Doubled links, bodies linked to themselves, and links that can't hold together.
TEST(LinkSolver, SurvivesImpossibleLinks) {
    Bodies bodies(5);
    PhysicsLink& head = NewFixedLink(bodies.world, {-1, -50, 0}, bodies[0], left);
    AppendFixedLink(*head.chain, {-1, -50, 0}, bodies[0], left);
    for (int i = 1; i < 4; i++) {
        AppendJointLink(*head.chain, bodies[i - 1], bodies[i], right, left);
        AppendPointLink(*head.chain, bodies[i - 1], bodies[i], right, left);
    }
    AppendPointLink(*head.chain, bodies[2], bodies[2], {}, {});
    AppendPointLink(*head.chain, bodies[2], bodies[2], {}, right);
    AppendFixedLink(*head.chain, {30, -50, 0}, bodies[3], right); // too far away
    SetPropMass(bodies[4], 0);
    AppendJointLink(*head.chain, bodies[3], bodies[4], right, left);
    AppendFixedLink(*head.chain, {}, bodies[4], {});
    bodies.Run(100);
    bodies[1].velocity.x = std::nanf("");
    bodies[1].forceAccumulator.y = INFINITY;
    bodies.Run(200);
    for (const auto& prop : bodies.props) {
        EXPECT_LT(Vec3Length(prop->velocity), 100);
        EXPECT_LT(Vec3Length(prop->position - Vec3{0, -50, 0}), 40);
    }
}

// What hangs on a spring bobs, and comes to rest where the spring carries it.
TEST(LinkSolver, SpringsCarry) {
    for (const float stiffness : {0.5f, 3.5f, 1000.0f}) {
        for (const bool fixed : {true, false}) {
            Bodies bodies(2);
            Prop& bob = bodies[1];
            bob.angularDamping = 0.05f;
            SetPropMass(bodies[0], 0);
            if (fixed) {
                NewFixedSpringLink(bodies.world, {2, -51, 0}, bob, {0, -1, 0}, stiffness);
            } else { // keeps them two apart
                bob.position = {0, -48, 0};
                NewSpringLink(bodies.world, bodies[0], bob, {}, {}, stiffness);
            }
            const float start = bob.position.y;
            float lowest = start;
            for (int i = 0; i < 1500; i++) {
                bodies.Run(1);
                lowest = std::max(lowest, bob.position.y);
            }
            const float sag = 9.81f / (stiffness * (fixed ? 15.0f : 100.0f));
            EXPECT_NEAR(bob.position.y, start + sag, 0.02f + 0.02f * sag) << stiffness << fixed;
            EXPECT_TRUE(bob.resting) << stiffness << fixed;
            EXPECT_GE(lowest, start + 1.2f * sag - 0.01f) << stiffness << fixed;
        }
    }
}

// Bodies of relaxed chains give way, but neither part nor gather speed.
TEST(LinkSolver, RelaxedChainHangs) {
    Bodies bodies(6);
    MakeChain(bodies, LinkKind::Joint, false);
    bodies.world.links[0]->relaxed = true;
    for (const auto& prop : bodies.props) {
        prop->angularDamping = 0.05f;
    }
    bodies.Run(1500);
    EXPECT_LT(bodies.LargestGap(), 0.02f);
    EXPECT_NEAR(bodies[5].position.y, -39, 0.2f);
    for (const auto& prop : bodies.props) {
        EXPECT_LT(Vec3Length(prop->velocity), 1);
    }
}

} // namespace
