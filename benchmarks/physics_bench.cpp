// A thirtieth of a second of 3D physics worlds, beside Bullet with the same bodies. Each runs as
// its users set it: ours in ten sub-steps, Bullet at 60 Hz. The clock runs from the first step for
// five seconds, while the bodies fall, tumble and begin to settle.

#include <benchmark/benchmark.h>

#include <cmath>
#include <memory>
#include <vector>

#include "engine/physics/links.h"
#include "engine/physics/physics_step.h"
#include "engine/physics/planes.h"
#include "engine/physics/static_meshes.h"
#include "engine/physics/tests/bodies.h"
#include "engine/physics/world_props.h"

#ifdef HAVE_BULLET
#include <btBulletDynamicsCommon.h>
#endif

namespace {

constexpr float stepTime = 1 / 30.0f;
constexpr int subSteps = 10;
[[maybe_unused]] constexpr int bulletSubSteps = 2; // only where Bullet is installed
constexpr int timedSteps = 150;

enum class Shape { Box, Sphere };

struct BodyStart {
    Vec3 position;
    Shape shape = Shape::Box;
};

constexpr float bodySize = 1;

struct Setup {
    std::vector<BodyStart> bodies;
    std::unique_ptr<Object3D> ground; // null: the plane y = 0
    int chainLength = 0;              // bodies joined one to the next; 0: none
};

// Columns that lean a little, and fall over each other.
Setup MakePile(int count) {
    Setup setup;
    const int side = 12;
    for (int i = 0; i < count; i++) {
        const int layer = i / (side * side);
        setup.bodies.push_back({{1.1f * static_cast<float>(i % side) + 0.3f * (layer % 3),
                                 -1 - 1.2f * static_cast<float>(layer),
                                 1.1f * static_cast<float>(i / side % side) + 0.2f * (layer % 4)},
                                Shape::Box});
    }
    return setup;
}

Setup MakeHills(int count) {
    Setup setup;
    const float size = 200;
    setup.ground = MakeGround(size, 224); // 100,352 faces
    for (ObjectVertex& vertex : setup.ground->vertices) {
        vertex.y = 2 * std::sin(vertex.x * 0.3f) * std::cos(vertex.z * 0.25f);
    }
    for (int i = 0; i < count; i++) {
        setup.bodies.push_back(
            {{7.0f * static_cast<float>(i % 25) - 85, -5, 7.0f * static_cast<float>(i / 25) - 70},
             i % 2 == 0 ? Shape::Box : Shape::Sphere});
    }
    return setup;
}

Setup MakeChains(int count, int length) {
    Setup setup;
    setup.chainLength = length;
    for (int i = 0; i < count; i++) {
        for (int j = 0; j < length; j++) {
            setup.bodies.push_back(
                {{1.5f * static_cast<float>(j), -30, 3.0f * static_cast<float>(i)}, Shape::Sphere});
        }
    }
    return setup;
}

// Mean speed at the end: a steady pile has nearly none.
void ReportSpeed(benchmark::State& state, double sum, size_t count) {
    state.counters["speed"] = sum / static_cast<double>(count);
}

void StepOurs(benchmark::State& state, const Setup& setup) {
    PhysicsWorld world;
    world.maximumProps = static_cast<int>(setup.bodies.size());
    world.timeStep = stepTime;
    world.iterations = subSteps;
    world.staticIterations = 1;
    if (setup.ground) {
        AddStaticMeshToWorld(world, *setup.ground, 0.3f, 0.3f);
    } else if (!AddPlaneToWorld(world, 0, -1, 0, 0, 0.3f, 0.3f)) {
        state.SkipWithError("no plane");
    }
    std::vector<std::unique_ptr<Prop>> props;
    for (const BodyStart& body : setup.bodies) {
        props.push_back(body.shape == Shape::Box
                            ? MakeBoxBody(body.position, {bodySize, bodySize, bodySize})
                            : MakeSphereBody(body.position, bodySize / 2));
        if (!AddDynamicPropToWorld(world, *props.back())) {
            state.SkipWithError("no room");
        }
    }
    for (size_t first = 0; setup.chainLength > 0 && first < props.size();
         first += setup.chainLength) {
        PhysicsLink& head = NewFixedLink(world, props[first]->position - Vec3{0.75f, 0, 0},
                                         *props[first], {-0.75f, 0, 0});
        for (int i = 1; i < setup.chainLength; i++) {
            AppendPointLink(*head.chain, *props[first + i - 1], *props[first + i], {0.75f, 0, 0},
                            {-0.75f, 0, 0});
        }
    }
    for (auto _ : state) {
        RunPhysicsStep(world);
    }
    double sum = 0;
    for (const auto& prop : props) {
        sum += Vec3Length(prop->velocity);
    }
    ReportSpeed(state, sum, props.size());
}

#ifdef HAVE_BULLET
btVector3 ToBullet(const Vec3& v) {
    return {v.x, v.y, v.z};
}

void StepBullet(benchmark::State& state, const Setup& setup) {
    btDefaultCollisionConfiguration configuration;
    btCollisionDispatcher dispatcher(&configuration);
    btDbvtBroadphase broadPhase;
    btSequentialImpulseConstraintSolver solver;
    btDiscreteDynamicsWorld world(&dispatcher, &broadPhase, &solver, &configuration);
    world.setGravity({0, 9.81f, 0});

    btTriangleMesh triangles;
    std::unique_ptr<btCollisionShape> groundShape;
    if (setup.ground) {
        for (const ObjectFace& face : setup.ground->faces) {
            const auto corners = FaceCorners(*setup.ground, face);
            triangles.addTriangle(ToBullet(corners[0]), ToBullet(corners[2]), ToBullet(corners[1]));
        }
        groundShape = std::make_unique<btBvhTriangleMeshShape>(&triangles, true);
    } else {
        groundShape = std::make_unique<btStaticPlaneShape>(btVector3(0, -1, 0), 0);
    }
    std::vector<std::unique_ptr<btRigidBody>> bodies;
    bodies.push_back(std::make_unique<btRigidBody>(0, nullptr, groundShape.get()));
    world.addRigidBody(bodies.back().get());

    btBoxShape box(btVector3(bodySize / 2, bodySize / 2, bodySize / 2));
    btSphereShape sphere(bodySize / 2);
    for (const BodyStart& start : setup.bodies) {
        btCollisionShape* shape =
            start.shape == Shape::Box ? static_cast<btCollisionShape*>(&box) : &sphere;
        btVector3 inertia;
        shape->calculateLocalInertia(1, inertia);
        bodies.push_back(std::make_unique<btRigidBody>(1, nullptr, shape, inertia));
        bodies.back()->setWorldTransform(
            btTransform(btQuaternion::getIdentity(), ToBullet(start.position)));
        world.addRigidBody(bodies.back().get());
    }
    std::vector<std::unique_ptr<btTypedConstraint>> joints;
    const btVector3 arm(0.75f, 0, 0);
    for (size_t first = 1; setup.chainLength > 0 && first < bodies.size();
         first += setup.chainLength) {
        joints.push_back(std::make_unique<btPoint2PointConstraint>(*bodies[first], -arm));
        for (int i = 1; i < setup.chainLength; i++) {
            joints.push_back(std::make_unique<btPoint2PointConstraint>(
                *bodies[first + i - 1], *bodies[first + i], arm, -arm));
        }
    }
    for (const auto& joint : joints) {
        world.addConstraint(joint.get(), true);
    }

    for (auto _ : state) {
        world.stepSimulation(stepTime, bulletSubSteps, stepTime / bulletSubSteps);
    }
    double sum = 0;
    for (const auto& body : bodies) {
        sum += body->getLinearVelocity().length();
    }
    ReportSpeed(state, sum, bodies.size() - 1);
    for (const auto& joint : joints) {
        world.removeConstraint(joint.get());
    }
    for (const auto& body : bodies) {
        world.removeRigidBody(body.get());
    }
}
#endif

void Run(benchmark::State& state, const Setup& setup, bool peer) {
#ifdef HAVE_BULLET
    if (peer) {
        StepBullet(state, setup);
        return;
    }
#endif
    if (!peer) {
        StepOurs(state, setup);
    }
}

void Register(const char* name, Setup (*make)()) {
    const auto add = [&](const char* who, bool peer) {
        benchmark::RegisterBenchmark((std::string(name) + "/" + who).c_str(),
                                     [=](benchmark::State& state) { Run(state, make(), peer); })
            ->Unit(benchmark::kMillisecond)
            ->Iterations(timedSteps)
            ->UseRealTime();
    };
    add("Brackfen", false);
#ifdef HAVE_BULLET
    add("Bullet at 60 Hz", true);
#endif
}

const bool registered = [] {
    Register("Pile of 2000 boxes", [] { return MakePile(2000); });
    Register("500 bodies on 100000 faces", [] { return MakeHills(500); });
    Register("50 chains of 10 bodies", [] { return MakeChains(50, 10); });
    return true;
}();

} // namespace
