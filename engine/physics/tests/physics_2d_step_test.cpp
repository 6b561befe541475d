#include "engine/physics/physics_2d_step.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <numbers>

#include "engine/physics/tests/bodies_2d.h"

namespace {

Physics2DWorld MakeWorld(float gravity, int iterations) {
    Physics2DWorld world;
    world.gravity = gravity;
    world.iterations = iterations;
    return world;
}

} // namespace

TEST(Step2D, FallingAndForces) {
    Physics2DWorld world = MakeWorld(9.81f, 10);
    Body2D& ball = AddDynamicBall2D(world, 1);
    Process2DPhysics(world, 1);
    EXPECT_NEAR(ball.velocity.y, -9.81f, 1e-4f);
    EXPECT_NEAR(ball.position.y, -5.3955f, 1e-4f);

    // A force lasts for one sub-step, the one after it was given.
    world = MakeWorld(0, 4);
    Body2D& pushed = AddDynamicBall2D(world, 1);
    pushed.force = {6, 0};
    Process2DPhysics(world, 2);
    EXPECT_EQ(pushed.velocity.x, 1.5f);
    EXPECT_EQ(pushed.force.x, 0);

    for (const float dt : {0.0f, std::numeric_limits<float>::infinity()}) {
        Process2DPhysics(world, dt);
        EXPECT_EQ(pushed.velocity.x, 1.5f);
    }
    world.iterations = 0;
    pushed.hitGround = true;
    const Vec2 before = pushed.position;
    Process2DPhysics(world, 1);
    EXPECT_EQ(pushed.position, before);
    EXPECT_FALSE(pushed.hitGround);
}

// What is slow only because it begins to fall doesn't rest.
TEST(Step2D, SlowBodiesRestOnOthersUntilTheyAreHit) {
    Physics2DWorld world = MakeWorld(9.81f, 8);
    world.velocityPrecision = world.angularPrecision = 0.1f;
    AddFloor2D(world, 20);
    Body2D &still = AddDynamicBall2D(world, 1), &falling = AddDynamicBall2D(world, 1);
    still.position.y = 1;
    falling.position = {-5, 8};
    for (int i = 0; i < 30; i++) {
        Process2DPhysics(world, 1 / 60.0f);
    }
    EXPECT_TRUE(still.resting);
    EXPECT_FALSE(falling.resting);
    EXPECT_LT(falling.position.y, 7);
    falling.position = {-2.5f, 1};
    falling.velocity = {5, 0};
    for (int i = 0; i < 30 && still.resting; i++) {
        Process2DPhysics(world, 1 / 60.0f);
    }
    EXPECT_FALSE(still.resting);
    EXPECT_GT(still.velocity.x, 1);
}

TEST(Step2D, BallsBounceAlikeAtAllFrameRates) {
    for (const int frameRate : {30, 60, 144}) {
        for (const float restitution : {0.0f, 0.5f, 1.0f}) {
            Physics2DWorld world = MakeWorld(9.81f, 8);
            AddFloor2D(world, 20).restitution = restitution;
            Body2D& ball = AddDynamicBall2D(world, 0.5f);
            ball.position.y = 4.5f;
            float highest = 0;
            bool hit = false;
            for (int i = 0; i < frameRate * 2; i++) {
                Process2DPhysics(world, 1 / static_cast<float>(frameRate));
                hit |= ball.hitGround;
                highest = hit ? std::max(highest, ball.position.y - 0.5f) : 0;
            }
            EXPECT_NEAR(highest, 4 * restitution * restitution, 0.15f)
                << frameRate << " " << restitution;
        }
    }
}

// After one corner has hit, the other one comes down slower than it fell.
TEST(Step2D, BoxesBounceNoHigherThanTheyFell) {
    for (int i = 0; i < 100; i++) {
        Physics2DWorld world = MakeWorld(9.81f, 10);
        AddFloor2D(world, 50).restitution = 0.9f;
        Body2D& box = AddDynamicBody2D(world);
        AddBox2D(box, {0.25f, 0.15f});
        box.position.y = 2;
        box.angle = 0.06f * static_cast<float>(i);
        float highest = 0;
        for (int frame = 0; frame < 240; frame++) {
            Process2DPhysics(world, 1 / 60.0f);
            highest = frame > 60 ? std::max(highest, box.position.y) : 0;
        }
        EXPECT_LT(highest, 2) << i;
    }
}

// They meet with two corners each.
TEST(Step2D, BoxesThatHitWithoutABounceGoOnTogether) {
    for (const int frameRate : {30, 60, 144}) {
        Physics2DWorld world = MakeWorld(0, 8);
        for (const float x : {-1.0f, 1.0f}) {
            Body2D& box = AddDynamicBody2D(world);
            AddBox2D(box, {0.25f, 0.15f});
            box.position.x = x;
            box.restitution = 0;
        }
        world.dynamicBodies[0]->velocity.x = 1;
        for (int i = 0; i < 4 * frameRate; i++) {
            Process2DPhysics(world, 1 / static_cast<float>(frameRate));
        }
        EXPECT_NEAR(world.dynamicBodies[0]->velocity.x, 0.5f, 0.001f) << frameRate;
        EXPECT_NEAR(world.dynamicBodies[1]->velocity.x, 0.5f, 0.001f) << frameRate;
    }
}

// Bodies come down on the ground and stay there, however the step is divided.
TEST(Step2D, BodiesRestOnTheGround) {
    for (const int iterations : {1, 10}) {
        Physics2DWorld world = MakeWorld(9.81f, iterations);
        AddFloor2D(world, 20, 2);
        Body2D &ball = AddDynamicBall2D(world, 0.5f), &box = AddDynamicBody2D(world);
        AddBox2D(box, {0.5f, 0.5f});
        ball.position = {-3, 4};
        box.position = {3, 4};
        box.angle = 0.3f;
        for (int i = 0; i < 1500; i++) {
            Process2DPhysics(world, 1 / 60.0f);
        }
        EXPECT_TRUE(ball.hitGround && box.hitGround && !box.hitObject);
        EXPECT_NEAR(ball.position.y, 2.5f, 0.02f);
        EXPECT_NEAR(box.position.y, 2.5f, 0.02f);
        EXPECT_NEAR(box.angle, 0, 0.02f);
        EXPECT_NEAR(box.position.x, 3, 0.5f);
    }
}

// Only the post's corners reach into the wide body, whose own are beside it.
TEST(Step2D, WideBodiesStayOnPosts) {
    for (const float x : {0.0f, 0.05f}) {
        SCOPED_TRACE(x);
        Physics2DWorld world = MakeWorld(9.81f, 10);
        AddBox2D(AddStaticBody2D(world), {0.2f, 0.2f});
        Body2D& wide = AddDynamicBody2D(world);
        AddBox2D(wide, {0.5f, 0.5f});
        wide.position = {x, 0.9f};
        for (int i = 0; i < 200; i++) {
            Process2DPhysics(world, 0.035f);
        }
        EXPECT_NEAR(wide.position.y, 0.7f, 0.03f);
    }
}

// Its slanting sides lie on the posts' corners.
TEST(Step2D, RoundBodiesComeToRestBetweenPosts) {
    Physics2DWorld world = MakeWorld(9.81f, 10);
    for (const float x : {0.0f, 0.8f}) {
        Body2D& post = AddStaticBody2D(world);
        AddBox2D(post, {0.15f, 0.15f});
        post.position = {x, -0.15f};
    }
    Body2D& body = AddDynamicBody2D(world);
    const auto corner = [](int i) {
        const float angle = static_cast<float>(i) * std::numbers::pi_v<float> / 4;
        return Vec2{0.6f * std::cos(angle), 0.6f * std::sin(angle)};
    };
    for (int i = 0; i < 8; i++) {
        const Vec2 from = corner(i), to = corner(i + 1);
        Add2DSegment(body, from.x, from.y, to.x, to.y);
    }
    body.position = {0.45f, 1};
    body.angle = 0.2f;
    for (int i = 0; i < 200; i++) {
        Process2DPhysics(world, 0.035f);
    }
    EXPECT_GT(body.position.y, 0.4f);
    EXPECT_LT(Vec2Length(body.velocity), 0.05f);
}

// Neither the length of the ground, nor a body's weight for its size, nor its spin may count.
TEST(Step2D, BallsStayOnTheGround) {
    struct Case {
        float halfWidth, radius, mass, spin;
    };
    for (const Case& c :
         {Case{20000, 0.5f, 0.1f, 0}, Case{100, 0.5f, 20, 0}, Case{100, 10, 0.1f, 3.1f}}) {
        Physics2DWorld world = MakeWorld(9.81f, 10);
        AddFloor2D(world, c.halfWidth, 0);
        Body2D& ball = AddDynamicBall2D(world, c.radius);
        ball.position = {3, c.radius * 1.5f};
        ball.mass = c.mass;
        ball.angularVelocity = c.spin;
        for (int i = 0; i < 600; i++) {
            Process2DPhysics(world, 1 / 60.0f);
        }
        EXPECT_NEAR(ball.position.y / c.radius, 1, 0.1f) << c.halfWidth << " " << c.mass;
    }
}

// It is slow, and a little away from the wall, until the other one comes.
TEST(Step2D, FastBodiesPushNoneThroughWalls) {
    for (int i = 0; i < 50; i++) {
        Physics2DWorld world = MakeWorld(0, 8);
        Body2D& wall = AddStaticBody2D(world);
        Add2DSegment(wall, 0, 10, 0, -10);
        Body2D &still = AddDynamicBall2D(world, 0.1f), &fast = AddDynamicBall2D(world, 0.3f);
        still.position.x = -0.12f;
        fast.position.x = -2 - 0.05f * static_cast<float>(i);
        fast.velocity.x = 20;
        fast.mass = 1;
        for (int frame = 0; frame < 30; frame++) {
            Process2DPhysics(world, 1 / 30.0f);
            EXPECT_LT(still.position.x, 0) << i;
        }
    }
}

// What the last step knew of the neighbours doesn't outlive a change by a script.
TEST(Step2D, GroundMovesBetweenSteps) {
    Physics2DWorld world = MakeWorld(9.81f, 10);
    Body2D& floor = AddFloor2D(world, 20, 0);
    Body2D& ball = AddDynamicBall2D(world, 1);
    for (const float y : {0.0f, -5.0f}) {
        floor.position.y = y;
        ball.position.y = y + 1.2f;
        for (int i = 0; i < 120; i++) {
            Process2DPhysics(world, 1 / 60.0f);
        }
        EXPECT_NEAR(ball.position.y, y + 1, 0.05f);
    }
}

TEST(Step2D, LiftsCarryBodies) {
    for (const float speed : {0.01f, 0.05f}) {
        SCOPED_TRACE(speed);
        Physics2DWorld world = MakeWorld(9.81f, 8);
        Body2D& lift = AddFloor2D(world, 4, 0);
        Body2D& ball = AddDynamicBall2D(world, 0.5f);
        ball.position = {-2, 0.6f};
        Body2D& lower = AddDynamicBody2D(world);
        AddBox2D(lower, {0.5f, 0.5f});
        lower.position = {1, 0.6f};
        Body2D& upper = AddDynamicBody2D(world);
        AddBox2D(upper, {0.4f, 0.4f});
        upper.position = {1, 1.6f};
        for (int i = 0; i < 400; i++) {
            lift.position.y += i < 100 ? 0 : speed;
            Process2DPhysics(world, 1 / 60.0f);
        }
        EXPECT_NEAR(ball.position.y - lift.position.y, 0.5f, 0.06f);
        EXPECT_NEAR(lower.position.y - lift.position.y, 0.5f, 0.06f);
        EXPECT_NEAR(upper.position.y - lift.position.y, 1.4f, 0.1f);
    }
}

// Without care, the weight above would press the lowest bodies through the floor.
TEST(Step2D, APileStaysUp) {
    Physics2DWorld world = MakeWorld(9.81f, 5);
    AddFloor2D(world, 5, 0);
    Body2D& walls = AddStaticBody2D(world);
    Add2DSegment(walls, -5, 0, -5, 40);
    Add2DSegment(walls, 5, 40, 5, 0);
    for (int i = 0; i < 80; i++) {
        Body2D& body = i % 3 == 0 ? AddDynamicBall2D(world, 0.5f) : AddDynamicBody2D(world);
        if (i % 3 != 0) {
            AddBox2D(body, {0.4f, 0.4f});
        }
        const float aside = 0.01f * static_cast<float>(i % 7);
        body.position = {static_cast<float>(i % 8) * 1.2f - 4.2f + aside,
                         0.6f + static_cast<float>(i / 8) * 1.2f};
    }
    const auto run = [&](int steps) {
        double height = 0;
        for (int i = 0; i < steps; i++) {
            Process2DPhysics(world, 1 / 60.0f);
        }
        for (const std::unique_ptr<Body2D>& body : world.dynamicBodies) {
            height += body->position.y / 80;
        }
        return height;
    };
    const double settled = run(600);
    EXPECT_NEAR(run(900), settled, 0.15);
    for (const std::unique_ptr<Body2D>& body : world.dynamicBodies) {
        EXPECT_GT(body->position.y, 0.35f);
        EXPECT_LT(std::fabs(body->position.x), 4.7f);
    }
}

TEST(Step2D, CollisionsWithinAClassCanBeOff) {
    for (const bool off : {false, true}) {
        Physics2DWorld world = MakeWorld(0, 1);
        Body2D &a = AddDynamicBall2D(world, 1), &b = AddDynamicBall2D(world, 1);
        b.position.x = 1.5f;
        AddPivot2D(world, a, b, 0.75f, 0);
        a.noCollisionWithinClass = b.noCollisionWithinClass = off;
        Process2DPhysics(world, 0.1f);
        EXPECT_EQ(a.hitObject, !off);
    }
}

// The weight of a hanging chain must not add up in its speeds until the joints give way.
TEST(Step2D, AChainAndAStiffSpringHold) {
    Physics2DWorld world = MakeWorld(9.81f, 1);
    for (int i = 0; i < 12; i++) {
        Body2D& link = AddDynamicBall2D(world, 0.4f);
        link.position.x = static_cast<float>(i) + 0.5f;
        link.noCollisionWithinClass = true;
        if (i == 0) {
            AddJointFixe2D(world, link, 0, 0);
        } else {
            AddJoint2D(world, *world.dynamicBodies[i - 1], link, static_cast<float>(i), 0);
        }
    }
    for (int i = 0; i < 1200; i++) {
        Process2DPhysics(world, 1 / 60.0f);
    }
    EXPECT_NEAR(world.dynamicBodies[11]->position.x, 0, 0.5f);
    EXPECT_NEAR(world.dynamicBodies[11]->position.y, -11.5f, 0.05f);

    world = MakeWorld(0, 1);
    Body2D &a = AddDynamicBall2D(world, 0.2f), &b = AddDynamicBall2D(world, 0.2f);
    b.position.x = 2;
    AddSpring2D(world, a, b, 1, 0, 50);
    b.position.x = 3;
    for (int i = 0; i < 100; i++) {
        Process2DPhysics(world, 1 / 60.0f);
    }
    EXPECT_NEAR(a.position.x, 0.5f, 1e-3f);
    EXPECT_NEAR(b.position.x, 2.5f, 1e-3f);
}

TEST(Step2D, ABodyFallsWhenItsLastJointGoes) {
    Physics2DWorld world = MakeWorld(9.81f, 10);
    Body2D& ball = AddDynamicBall2D(world, 0.5f);
    AddJointFixe2D(world, ball, 0, 0);
    for (int i = 0; i < 100; i++) {
        Process2DPhysics(world, 1 / 60.0f);
    }
    EXPECT_NEAR(ball.position.y, 0, 0.01f);
    SetTurningSpeed2D(ball, 2);
    DelJointFixe2D(world, &ball);
    EXPECT_FLOAT_EQ(TurningSpeed2D(ball), 2);
    Process2DPhysics(world, 1);
    EXPECT_LT(ball.position.y, -4);
}

// Numbers that scripts may set: none may reach the other bodies.
TEST(Step2D, BodiesWithoutSoundNumbersStayAlone) {
    Physics2DWorld world = MakeWorld(9.81f, 3);
    AddFloor2D(world, 10, 0);
    Body2D& sound = AddDynamicBall2D(world, 1);
    sound.position.y = 1.5f;
    for (int i = 0; i < 6; i++) {
        Body2D& body = i % 2 == 0 ? AddDynamicBall2D(world, 1) : AddDynamicBody2D(world);
        if (i % 2 == 1) {
            AddBox2D(body, {1, 1});
        }
        body.position = sound.position;
        if (i < 2) {
            body.mass = 0;
        } else if (i < 4) {
            body.position.x = std::nanf("");
        } else {
            body.velocity.y = std::numeric_limits<float>::infinity();
        }
    }
    Body2D &hanging = AddDynamicBall2D(world, 0.5f), &lost = AddDynamicBall2D(world, 0.5f);
    hanging.position = lost.position = {5, 5};
    AddJointFixe2D(world, hanging, 5, 5);
    AddPivot2D(world, hanging, lost, 5, 5);
    lost.velocity.x = lost.force.x = std::nanf("");
    AddDynamicBall2D(world, 0).position = sound.position;
    AddDynamicBody2D(world).position = sound.position;
    for (int i = 0; i < 100; i++) {
        Process2DPhysics(world, 1 / 60.0f);
    }
    EXPECT_TRUE(std::isfinite(sound.position.x + sound.position.y + sound.angle));
    EXPECT_GT(sound.position.y, 0.8f);
    EXPECT_NEAR(hanging.position.y, 5, 0.1f);
}
