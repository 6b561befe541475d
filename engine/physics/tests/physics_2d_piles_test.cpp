// What games pile up and hang in the plane stays there, whatever their number of frames in a
// second.

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "engine/physics/physics_2d_step.h"
#include "engine/physics/tests/bodies_2d.h"

namespace {

Body2D& AddCrate(Physics2DWorld& world, Vec2 place, Vec2 halfSize = {0.5f, 0.5f},
                 float mass = 0.1f) {
    Body2D& crate = AddDynamicBody2D(world);
    AddBox2D(crate, halfSize);
    crate.position = place;
    crate.mass = mass;
    return crate;
}

void AddPair(Physics2DWorld& world) {
    AddCrate(world, {37.3f, 0.5f});
    AddCrate(world, {37.4f, 1.5f});
}

void AddPyramid(Physics2DWorld& world) {
    for (int row = 0; row < 10; row++) {
        for (int i = 0; i < 10 - row; i++) {
            AddCrate(world, {1.05f * static_cast<float>(i) + 0.525f * static_cast<float>(row),
                             0.51f + 1.01f * static_cast<float>(row)});
        }
    }
}

template <int height>
void AddTower(Physics2DWorld& world) {
    for (int i = 0; i < height; i++) {
        AddCrate(world, {0, 0.5f + static_cast<float>(i)});
    }
}

void AddArch(Physics2DWorld& world) {
    AddCrate(world, {0, 1}, {0.15f, 1});
    AddCrate(world, {3, 1}, {0.15f, 1});
    AddCrate(world, {1.5f, 2.2f}, {1.9f, 0.1f}, 0.3f);
}

void AddHeavyOnLight(Physics2DWorld& world) {
    AddCrate(world, {0, 0.5f});
    AddCrate(world, {0.1f, 1.5f}, {0.5f, 0.5f}, 2);
}

struct Case {
    const char* name;
    void (*add)(Physics2DWorld&);
    int seconds;
};

} // namespace

TEST(Piles2D, StandStill) {
    for (const Case& c : {Case{"pair", AddPair, 60}, Case{"pyramid", AddPyramid, 12},
                          Case{"tower", AddTower<10>, 30}, Case{"high tower", AddTower<15>, 60},
                          Case{"arch", AddArch, 60}, Case{"heavy on light", AddHeavyOnLight, 30}}) {
        for (const int frameRate : {30, 60, 144}) {
            SCOPED_TRACE(testing::Message() << c.name << ", " << frameRate);
            Physics2DWorld world;
            world.gravity = 9.81f;
            world.iterations = frameRate == 60 ? 10 : 4;
            AddFloor2D(world, 100);
            c.add(world);
            std::vector<Vec2> starts;
            for (const std::unique_ptr<Body2D>& body : world.dynamicBodies) {
                starts.push_back(body->position);
            }
            for (int i = 0; i < c.seconds * frameRate; i++) {
                Process2DPhysics(world, 1 / static_cast<float>(frameRate));
            }
            for (size_t i = 0; i < starts.size(); i++) {
                const Body2D& body = *world.dynamicBodies[i];
                EXPECT_LT(Vec2Length(body.position - starts[i]), 0.15f) << i;
                EXPECT_TRUE(body.resting) << i;
            }
        }
    }
}

// As it turns, the corner that meets the ground last is for long the higher one of its side.
TEST(Piles2D, DominoesLandOnTheGround) {
    for (const int frameRate : {30, 60, 144}) {
        for (int push = 2; push <= 40; push++) {
            Physics2DWorld world;
            world.gravity = 10;
            world.iterations = 8;
            AddFloor2D(world, 100);
            Body2D& domino = AddCrate(world, {0, 0.5f}, {0.05f, 0.5f});
            domino.angularVelocity = 0.1f * static_cast<float>(push);
            for (int i = 0; i < 4 * frameRate; i++) {
                Process2DPhysics(world, 3 / static_cast<float>(frameRate));
            }
            EXPECT_NEAR(domino.position.y, 0.05f, 0.01f) << frameRate << ", " << push;
        }
    }
}

// In its corners a plank is near two walls, and a heavy load presses its middle into the ground.
TEST(Piles2D, PlanksStayInRooms) {
    for (const bool loaded : {false, true}) {
        for (int i = 0; i < 50; i++) {
            const auto number = static_cast<float>(i);
            Physics2DWorld world;
            world.gravity = 10;
            world.iterations = 8;
            Body2D& room = AddStaticBody2D(world);
            Add2DSegment(room, 20, 60, 20, 0);
            Add2DSegment(room, 20, 0, 0, 0);
            Add2DSegment(room, 0, 0, 0, 60);
            const Body2D& plank = AddCrate(world, {0.8f, 2 + 0.1f * number}, {0.7f, 0.1f});
            world.dynamicBodies[0]->angle = number;
            if (loaded) {
                AddCrate(world, {1, 5 + 0.1f * number}, {0.5f, 0.5f});
            }
            for (int frame = 0; frame < 150; frame++) {
                Process2DPhysics(world, 0.1f);
            }
            EXPECT_GT(plank.position.y, 0) << loaded << ", " << i;
            EXPECT_GT(plank.position.x, 0) << loaded << ", " << i;
        }
    }
}

// Steep hollows, in which crates get stuck.
TEST(Piles2D, CratesStayOnHills) {
    for (uint32_t variant = 0; variant < 20; variant++) {
        std::mt19937 random(variant);
        const auto within = [&](float from, float to) {
            return from + (to - from) * static_cast<float>(random() % 1000) / 1000;
        };
        Physics2DWorld world;
        world.gravity = 10;
        world.iterations = 8;
        Body2D& ground = AddStaticBody2D(world);
        float height = 20;
        for (int i = 10; i > -10; i--) {
            const float next = i == -9 ? 20 : within(0, 2);
            const auto x = static_cast<float>(i);
            Add2DSegment(ground, x, height, x - 1, next);
            height = next;
        }
        for (int i = 0; i < 10; i++) {
            AddCrate(world, {within(-7, 7), 3 + 2 * static_cast<float>(i)},
                     {within(0.1f, 0.8f), within(0.1f, 0.8f)});
            world.dynamicBodies[i]->angle = within(0, 6);
        }
        for (int i = 0; i < 600; i++) {
            Process2DPhysics(world, 0.05f);
        }
        for (const std::unique_ptr<Body2D>& body : world.dynamicBodies) {
            EXPECT_GT(body->position.y, 0) << variant;
        }
    }
}

TEST(Piles2D, HeavyCratesDontPressLightOnesThroughTheGround) {
    for (const int frameRate : {30, 60, 144}) {
        for (int height = 3; height < 13; height++) {
            Physics2DWorld world;
            world.gravity = 10;
            world.iterations = 8;
            AddFloor2D(world, 100);
            const Body2D& light = AddCrate(world, {0, 0.3f}, {0.3f, 0.3f});
            AddCrate(world, {0.1f, static_cast<float>(height)}, {0.7f, 0.7f}, 10);
            for (int i = 0; i < 5 * frameRate; i++) {
                Process2DPhysics(world, 1 / static_cast<float>(frameRate));
            }
            EXPECT_GT(light.position.y, 0) << frameRate << ", " << height;
        }
    }
}

// Joints and pivots bend, and hold a load.
TEST(Piles2D, RopesHangAndBridgesCarry) {
    for (const auto add : {AddJoint2D, AddPivot2D}) {
        for (const int frameRate : {30, 60, 144}) {
            SCOPED_TRACE(frameRate);
            Physics2DWorld world;
            world.gravity = 9.81f;
            world.iterations = 8;
            std::vector<Body2D*> rope, bridge;
            for (int i = 0; i < 8; i++) {
                const auto x = static_cast<float>(i);
                rope.push_back(&AddCrate(world, {x + 0.5f, 20}, {0.5f, 0.1f}));
                bridge.push_back(&AddCrate(world, {x + 20.5f, 20}, {0.5f, 0.1f}));
                if (i > 0) {
                    add(world, *rope[i - 1], *rope[i], x, 20);
                    add(world, *bridge[i - 1], *bridge[i], x + 20, 20);
                }
            }
            AddJointFixe2D(world, *rope[0], 0, 20);
            AddJointFixe2D(world, *bridge[0], 20, 20);
            AddJointFixe2D(world, *bridge[7], 28, 20);
            const Body2D& crate = AddCrate(world, {24, 21}, {0.5f, 0.5f}, 0.5f);
            for (int i = 0; i < 40 * frameRate; i++) {
                Process2DPhysics(world, 1 / static_cast<float>(frameRate));
            }
            EXPECT_NEAR(rope[7]->position.x, 0, 0.1f);
            EXPECT_NEAR(rope[7]->position.y, 12.5f, 0.1f);
            EXPECT_NEAR(crate.position.y, 20.4f, 0.3f);
            EXPECT_NEAR(crate.position.x, 24, 0.1f);
        }
    }
}

TEST(Piles2D, WeightsOnSpringsSwingOut) {
    for (const int frameRate : {30, 60, 144}) {
        Physics2DWorld world;
        world.gravity = 10;
        world.iterations = 8;
        Body2D &held = AddDynamicBall2D(world, 0.5f), &weight = AddDynamicBall2D(world, 0.5f);
        weight.position.x = 4;
        AddJointFixe2D(world, held, 0, 0);
        AddSpring2D(world, held, weight, 0, 0, 10);
        float farthest = 0;
        for (int i = 0; i < 60 * frameRate; i++) {
            Process2DPhysics(world, 1 / static_cast<float>(frameRate));
            farthest = std::max(farthest, Vec2Length(weight.position));
        }
        EXPECT_LT(farthest, 7) << frameRate;
        EXPECT_NEAR(weight.position.x, 0, 0.2f) << frameRate;
        EXPECT_NEAR(weight.position.y, -5, 0.1f) << frameRate;
    }
}

// Their arms are long, so that each push of a joint turns them more than it moves them. Every other
// time the frames are uneven.
TEST(Piles2D, LinkagesStayTogether) {
    for (uint32_t variant = 0; variant < 40; variant++) {
        std::mt19937 random(variant);
        const auto within = [&](uint32_t count) { return static_cast<int>(random() % count); };
        Physics2DWorld world;
        world.gravity = 10;
        world.iterations = 8;
        for (int i = 0; i < 8; i++) {
            Body2D& ball = AddDynamicBall2D(world, 0.3f);
            ball.position = {static_cast<float>(within(13) - 6),
                             static_cast<float>(within(13) - 6)};
            ball.noCollisionWithinClass = true;
            if (i == 0) {
                AddJointFixe2D(world, ball, ball.position.x, ball.position.y);
                continue;
            }
            Body2D& other = *world.dynamicBodies[within(i)];
            const Vec2 middle = (ball.position + other.position) * 0.5f;
            if (i % 4 == 0) {
                AddSpring2D(world, other, ball, middle.x, middle.y, 10);
            } else {
                (i % 2 == 0 ? AddPivot2D : AddJoint2D)(world, other, ball, middle.x, middle.y);
            }
        }
        for (int i = 0; i < 20 * 60; i++) {
            Process2DPhysics(world, variant % 2 == 0 ? 1 / 60.0f : 0.003f * (1 + within(40)));
        }
        for (const std::unique_ptr<Body2D>& body : world.dynamicBodies) {
            EXPECT_LT(Vec2Length(body->position), 100) << variant;
        }
    }
}
