// 1,000 bodies that fall into a box and pile up there. Each side runs as its users set it: ours in
// ten sub-steps, Box2D at 60 Hz with the rounds that its manual advises. Bodies may not fall
// asleep, so that a pile at rest still shows what a step costs.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <cmath>
#include <memory>
#include <string>

#include "engine/physics/physics_2d_step.h"

#ifdef HAVE_BOX2D
#include <box2d/box2d.h>
#endif

namespace {

constexpr int columns = 25, rows = 40, subSteps = 10;
constexpr float radius = 0.5f, halfSide = 0.4f, spacing = 1.25f;
constexpr float halfWidth = columns * spacing / 2 + 1, height = rows * spacing * 2;
constexpr float gravity = 9.81f, stepTime = 1 / 60.0f;

bool IsBall(int shape, int body) {
    return shape == 0 || (shape == 2 && body % 2 == 0);
}

// Rows are a little aside of each other, or balls would stand on one another.
Vec2 StartOf(int body) {
    const int row = body / columns, column = body % columns;
    const float aside = static_cast<float>(body * 37 % 101 - 50) * 0.001f;
    return {(static_cast<float>(column) - (columns - 1) / 2.0f) * spacing + aside,
            radius + static_cast<float>(row) * spacing};
}

struct OurPile {
    Physics2DWorld world;

    explicit OurPile(int shape) {
        world.gravity = gravity;
        world.iterations = subSteps;
        Body2D& ground = AddStaticBody2D(world);
        Add2DSegment(ground, halfWidth, 0, -halfWidth, 0);
        Add2DSegment(ground, -halfWidth, 0, -halfWidth, height);
        Add2DSegment(ground, halfWidth, height, halfWidth, 0);
        for (int i = 0; i < columns * rows; i++) {
            if (IsBall(shape, i)) {
                AddDynamicBall2D(world, radius).position = StartOf(i);
                continue;
            }
            Body2D& box = AddDynamicBody2D(world);
            Add2DSegment(box, -halfSide, -halfSide, halfSide, -halfSide);
            Add2DSegment(box, halfSide, -halfSide, halfSide, halfSide);
            Add2DSegment(box, halfSide, halfSide, -halfSide, halfSide);
            Add2DSegment(box, -halfSide, halfSide, -halfSide, -halfSide);
            box.position = StartOf(i);
        }
    }
    void Step() { Process2DPhysics(world, stepTime); }
};

#ifdef HAVE_BOX2D

struct Box2DPile {
    b2World world{b2Vec2(0, -gravity)};

    explicit Box2DPile(int shape) {
        world.SetAllowSleeping(false);
        const b2BodyDef groundDefinition;
        b2Body* const ground = world.CreateBody(&groundDefinition);
        const b2Vec2 corners[] = {
            {-halfWidth, height}, {-halfWidth, 0}, {halfWidth, 0}, {halfWidth, height}};
        for (int i = 0; i < 3; i++) {
            b2EdgeShape edge;
            edge.SetTwoSided(corners[i], corners[i + 1]);
            ground->CreateFixture(&edge, 0);
        }
        for (int i = 0; i < columns * rows; i++) {
            b2BodyDef definition;
            definition.type = b2_dynamicBody;
            const Vec2 start = StartOf(i);
            definition.position.Set(start.x, start.y);
            b2Body* const body = world.CreateBody(&definition);
            b2CircleShape ball;
            ball.m_radius = radius;
            b2PolygonShape box;
            box.SetAsBox(halfSide, halfSide);
            b2FixtureDef fixture;
            fixture.shape = IsBall(shape, i) ? static_cast<const b2Shape*>(&ball) : &box;
            fixture.density = 1;
            fixture.friction = 0.2f;
            fixture.restitution = 0.3f;
            body->CreateFixture(&fixture);
        }
    }
    void Step() {
        const int steps = std::max(1, static_cast<int>(std::lround(stepTime * 60)));
        for (int i = 0; i < steps; i++) {
            world.Step(stepTime / steps, 8, 3);
        }
    }
};

#endif

// The first five seconds.
template <typename Pile>
void Fall(benchmark::State& state) {
    constexpr int steps = 300;
    for (auto _ : state) {
        state.PauseTiming();
        Pile pile(static_cast<int>(state.range(0)));
        state.ResumeTiming();
        for (int i = 0; i < steps; i++) {
            pile.Step();
        }
    }
}

// After fifteen seconds. The benchmark calls this several times; the pile stays.
template <typename Pile>
void Rest(benchmark::State& state) {
    static std::unique_ptr<Pile> piles[3];
    std::unique_ptr<Pile>& pile = piles[state.range(0)];
    if (!pile) {
        pile = std::make_unique<Pile>(static_cast<int>(state.range(0)));
        for (int i = 0; i < 900; i++) {
            pile->Step();
        }
    }
    for (auto _ : state) {
        pile->Step();
    }
}

void Register(const char* name, void (*function)(benchmark::State&), const char* who) {
    const char* const shapes[] = {"balls", "boxes", "mixed"};
    for (int shape = 0; shape < 3; shape++) {
        const std::string title = std::string(name) + ", " + shapes[shape] + "/" + who;
        benchmark::RegisterBenchmark(title.c_str(), function)
            ->Arg(shape)
            ->Unit(benchmark::kMillisecond);
    }
}

const bool registered = [] {
    Register("300 steps of falling", Fall<OurPile>, "Brackfen");
    Register("Step of a pile", Rest<OurPile>, "Brackfen");
#ifdef HAVE_BOX2D
    Register("300 steps of falling", Fall<Box2DPile>, "Box2D at 60 Hz");
    Register("Step of a pile", Rest<Box2DPile>, "Box2D at 60 Hz");
#endif
    return true;
}();

} // namespace
