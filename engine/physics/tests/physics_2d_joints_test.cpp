#include "engine/physics/physics_2d_joints.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

// Writes a joint's rows below those of the bodies, and beside them turned over.
void SetJointRows(MatrixN& system, const Joint2D& joint, int row) {
    MatrixN jacobian;
    JointJacobian2D(jacobian, joint);
    for (const Body2D* const body : {joint.bodyA, joint.bodyB}) {
        if (!body) {
            continue;
        }
        const int from = body == joint.bodyA ? 0 : 3, to = 3 * ~body->index;
        for (int i = 0; i < 2; i++) {
            for (int k = 0; k < 3; k++) {
                system(row + i, to + k) = jacobian(i, from + k);
                system(to + k, row + i) = -jacobian(i, from + k);
            }
        }
    }
}

// One system of all bodies and joints, as textbooks have it.
void MovePlainly(Physics2DWorld& world, float subStep) {
    const int bodyCount = static_cast<int>(world.dynamicBodies.size());
    const int jointCount = static_cast<int>(world.joints[0].size());
    MatrixN system, side;
    for (const bool positions : {false, true}) {
        MatrixNResize(system, 3 * bodyCount + 2 * jointCount, 3 * bodyCount + 2 * jointCount);
        MatrixNResize(side, system.rows, 1);
        for (int j = 0; j < jointCount; j++) {
            const Joint2D& joint = world.joints[0][j];
            SetJointRows(system, joint, 3 * bodyCount + 2 * j);
            if (positions) {
                const Vec2 held = joint.fixed ? joint.fixedPoint
                                              : BodyPointInWorld2D(*joint.bodyB, joint.anchorB);
                Vec2 gap = held - BodyPointInWorld2D(*joint.bodyA, joint.anchorA);
                if (joint.spring) {
                    gap = gap * (joint.stiffness / static_cast<float>(world.iterations) * 0.05f);
                }
                side(3 * bodyCount + 2 * j, 0) = gap.x;
                side(3 * bodyCount + 2 * j + 1, 0) = gap.y;
            }
        }
        for (int i = 0; i < bodyCount; i++) {
            const Body2D& body = *world.dynamicBodies[i];
            const float mass = positions ? 1 : body.mass;
            system(3 * i, 3 * i) = mass / body.momentum;
            system(3 * i + 1, 3 * i + 1) = system(3 * i + 2, 3 * i + 2) = mass;
            if (!positions) {
                side(3 * i, 0) = subStep * body.angularAcceleration;
                side(3 * i + 1, 0) = subStep * body.acceleration.x;
                side(3 * i + 2, 0) = subStep * body.acceleration.y;
            }
        }
        const MatrixN x = MatrixNSolve(system, side).value();
        for (int i = 0; i < bodyCount; i++) {
            Body2D& body = *world.dynamicBodies[i];
            if (positions) {
                body.angle += x(3 * i, 0);
                body.position += {x(3 * i + 1, 0), x(3 * i + 2, 0)};
            } else {
                body.position += body.velocity * subStep;
                body.angle += body.angularVelocity * subStep;
                body.angularVelocity += body.mass * x(3 * i, 0);
                body.velocity += Vec2(x(3 * i + 1, 0), x(3 * i + 2, 0)) * body.mass;
            }
        }
    }
}

// A chain that hangs from a point, with a branch and a body that stands alone.
Physics2DWorld MakeChain() {
    Physics2DWorld world;
    world.gravity = 9.81f;
    world.iterations = 10;
    for (int i = 0; i < 6; i++) {
        Body2D& body = AddDynamicBall2D(world, 0.5f);
        body.position = {static_cast<float>(i), 0.1f * static_cast<float>(i * i)};
        body.mass = 0.1f + 0.05f * static_cast<float>(i % 3);
        body.angle = 0.3f * static_cast<float>(i);
        body.angularAcceleration = 0.2f;
        body.jointed = true;
    }
    const auto body = [&](int i) -> Body2D& { return *world.dynamicBodies[i]; };
    AddJoint2D(world, body(2), body(3), 2.5f, 0.6f);
    AddJointFixe2D(world, body(0), -0.5f, 0.2f);
    AddJoint2D(world, body(0), body(1), 0.5f, 0);
    AddPivot2D(world, body(1), body(2), 1.5f, 0.3f);
    AddSpring2D(world, body(4), body(1), 3, 1, 2);
    return world;
}

} // namespace

TEST(Joints2D, MoveLikeOneSystemOfAllBodies) {
    Physics2DWorld world = MakeChain(), plain = MakeChain();
    for (int step = 0; step < 20; step++) {
        MoveJointedBodies2D(world, 0.01f);
        MovePlainly(plain, 0.01f);
    }
    for (size_t i = 0; i < world.dynamicBodies.size(); i++) {
        const Body2D &body = *world.dynamicBodies[i], &expected = *plain.dynamicBodies[i];
        EXPECT_NEAR(body.position.x, expected.position.x, 2e-3f) << i;
        EXPECT_NEAR(body.position.y, expected.position.y, 2e-3f) << i;
        EXPECT_NEAR(body.angle, expected.angle, 2e-3f) << i;
        EXPECT_NEAR(body.velocity.y, expected.velocity.y, 5e-3f) << i;
    }
    EXPECT_LT(world.dynamicBodies[3]->position.y, 0.8f); // it does fall
}

// The same joint twice, a loop, a body without mass, and one that is nowhere.
TEST(Joints2D, ClosedLoopsHold) {
    Physics2DWorld world;
    world.gravity = 9.81f;
    world.iterations = 10;
    const Vec2 corners[] = {{0, 0}, {1, 0}, {1, 1}, {0, 1}};
    for (const Vec2& corner : corners) {
        AddDynamicBall2D(world, 0.5f).position = corner;
    }
    for (int i = 0; i < 4; i++) {
        const Vec2 middle = (corners[i] + corners[(i + 1) % 4]) * 0.5f;
        Body2D &a = *world.dynamicBodies[i], &b = *world.dynamicBodies[(i + 1) % 4];
        AddJoint2D(world, a, b, middle.x, middle.y);
        AddJoint2D(world, a, b, middle.x, middle.y);
    }
    AddJointFixe2D(world, *world.dynamicBodies[0], 0, 0);
    AddJoint2D(world, *world.dynamicBodies[1], *world.dynamicBodies[1], 3, 3);
    Body2D &massless = AddDynamicBall2D(world, 1), &nowhere = AddDynamicBall2D(world, 1);
    massless.mass = 0;
    AddJoint2D(world, *world.dynamicBodies[2], massless, 1, 1);
    AddJoint2D(world, *world.dynamicBodies[3], nowhere, 0, 1);
    nowhere.position.x = std::nanf("");
    for (int step = 0; step < 500; step++) {
        MoveJointedBodies2D(world, 0.002f);
    }
    for (int i = 0; i < 4; i++) {
        const Vec2 position = world.dynamicBodies[i]->position;
        EXPECT_NEAR(Vec2Length(position), Vec2Length(corners[i]), 0.05f) << i;
    }
}

TEST(Joints2D, BendLimitSlowsTurning) {
    struct Case {
        float angle, limit, expected;
    };
    // 0.3 radians are 17 degrees.
    for (const Case& c : {Case{0.3f, 100, 0.5f}, Case{0.3f, 250, 1}, Case{0, 100, 1}}) {
        Physics2DWorld world;
        world.iterations = 1;
        Body2D &a = AddDynamicBall2D(world, 1), &b = AddDynamicBall2D(world, 1);
        b.position.x = 2;
        a.acceleration = b.acceleration = {};
        AddJointLim2D(world, a, b, 1, 0, c.limit);
        AddJointFixeLim2D(world, a, 0, 0, 10); // has nothing to bend against
        a.angularVelocity = b.angularVelocity = 1;
        b.position = {1 + std::cos(c.angle), -std::sin(c.angle)};
        b.angle = c.angle;
        MoveJointedBodies2D(world, 1e-4f);
        EXPECT_NEAR(b.angularVelocity, c.expected, 1e-3f) << c.angle << " " << c.limit;
    }
}

TEST(Joints2D, SpringsPullOnBothBodies) {
    Physics2DWorld world;
    Body2D &a = AddDynamicBall2D(world, 1), &b = AddDynamicBall2D(world, 1);
    b.position = {3, 4};
    AddSpring2D(world, a, b, 0, 0, 2);
    b.position = {6, 8};
    PullSprings2D(world);
    EXPECT_EQ(world.joints[0][0].stretch, 5);
    EXPECT_EQ(a.acceleration, Vec2(6, 8));
    EXPECT_EQ(b.acceleration, Vec2(-6, -8));
    b.position = {};
    PullSprings2D(world); // no direction to pull in
    EXPECT_EQ(a.acceleration, Vec2(6, 8));
}
