#include "engine/physics/physics_step.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <tuple>

#include "engine/math/near_angles.h"
#include "engine/mesh/object3d.h"
#include "engine/physics/broad_phase.h"
#include "engine/physics/contact_answers.h"
#include "engine/physics/contact_response.h"
#include "engine/physics/link_solver.h"
#include "engine/physics/pair_contacts.h"
#include "engine/physics/particles.h"
#include "engine/physics/planes.h"
#include "engine/physics/props.h"
#include "engine/physics/static_meshes.h"
#include "engine/physics/swept_props.h"
#include "engine/physics/world_props.h"
#include "platform/jobs/one_thread.h"
#include "platform/jobs/run_in_memory.h"
#include "platform/system/machine.h"

namespace {

constexpr int jobsInRange = 16; // enough to outweigh the hand-over to another thread

bool IsFinite(const Vec3& v) {
    return std::isfinite(v.x) && std::isfinite(v.y) && std::isfinite(v.z);
}

void WakeProp(PhysicsWorld& world, int index) {
    world.props[index]->resting = false;
    world.props[index]->restCountdown = WakefulSubSteps(world);
}

// ---- Jobs

// One for each range of jobs, so that their order doesn't depend on the threads.
struct StepWorkers {
    std::vector<CollisionWorker> ranges;
    std::vector<FoundContact> foundContacts;
    std::vector<int> props; // with a job
    std::vector<int> woken; // in this sub-step
};

// Runs the job for each prop in the list, and then hands over what it recorded, in list order.
template <typename PropJob>
void RunPropJobs(PhysicsWorld& world, const std::vector<int>& props, StepWorkers& workers,
                 const PropJob& job) {
    const int count = static_cast<int>(props.size());
    const int ranges = (count + jobsInRange - 1) / jobsInRange;
    if (static_cast<int>(workers.ranges.size()) < ranges) {
        workers.ranges.resize(ranges);
    }
    const auto run = [&](int begin, int end) {
        CollisionWorker& worker = workers.ranges[begin / jobsInRange];
        for (int i = begin; i < end; i++) {
            job(props[i], worker);
        }
    };
    ParallelFor(count, jobsInRange, run);
    for (int i = 0; i < ranges; i++) {
        CollisionWorker& worker = workers.ranges[i];
        for (const int touched : worker.touchedProps) {
            WakeProp(world, touched);
            workers.woken.push_back(touched);
        }
        workers.foundContacts.insert(workers.foundContacts.end(), worker.foundContacts.begin(),
                                     worker.foundContacts.end());
        worker.touchedProps.clear();
        worker.foundContacts.clear();
    }
}

void ApplySweptPosition(Prop& prop) {
    if (prop.swept) {
        prop.position = prop.sweptPosition;
        prop.swept = false;
    }
}

// ---- Static meshes

Vec3 ObjectPosition(const Object3D& object) {
    return {object.x, object.y, object.z};
}

Vec3 ObjectRotation(const Object3D& object) {
    return {object.rx, object.ry, object.rz};
}

void PutObjectAt(Object3D& object, const Vec3& position, const Vec3& rotation) {
    std::tie(object.x, object.y, object.z) = std::tie(position.x, position.y, position.z);
    std::tie(object.rx, object.ry, object.rz) = std::tie(rotation.x, rotation.y, rotation.z);
}

void PutColliderAt(StaticMeshCollider& collider, const Vec3& position, const Vec3& rotation) {
    PutObjectAt(*collider.object, position, rotation);
    RefreshStaticMeshCollider(collider);
}

bool SlidesAlong(const StaticMeshCollider& collider) {
    return !(collider.position == collider.previousPosition) ||
           !(collider.rotation == collider.previousRotation);
}

Mat4 PlaceBy(const Vec3& position, const Vec3& rotation) {
    Mat4 place;
    Mat4RotateEulerDegreesVec(place, rotation);
    Mat4TranslateVec(place, position);
    return place;
}

void BeginStaticMeshes(PhysicsWorld& world) {
    for (StaticMeshCollider& collider : world.staticMeshes) {
        const bool changed = !collider.refreshed || StaticMeshChangesShape(collider);
        collider.position = ObjectPosition(*collider.object);
        collider.rotation = ObjectRotation(*collider.object);
        collider.previousRotation = SameAnglesNear(collider.previousRotation, collider.rotation);
        collider.moving |= changed || SlidesAlong(collider);
        if (collider.moving) {
            const Mat4 start = PlaceBy(collider.previousPosition, collider.previousRotation);
            collider.earlierPlace = collider.movedBefore ? collider.startPlace : start;
            collider.startPlace = start;
            collider.endPlace = PlaceBy(collider.position, collider.rotation);
        }
        if (changed) {
            RefreshStaticMeshCollider(collider);
        }
    }
}

void MoveStaticMeshes(PhysicsWorld& world, float share) {
    world.floorLevel = lowestFloorLevel;
    for (StaticMeshCollider& collider : world.staticMeshes) {
        if (SlidesAlong(collider)) {
            PutColliderAt(collider,
                          collider.previousPosition * (1 - share) + collider.position * share,
                          collider.previousRotation * (1 - share) + collider.rotation * share);
        }
        if (!collider.worldMesh.vertices.empty()) {
            world.floorLevel = std::max(world.floorLevel, collider.worldMesh.boxMax.y);
        }
    }
    constexpr float belowAllMeshes = 20;
    if (world.floorLevel < -10000) {
        world.floorLevel = 0;
    }
    world.floorLevel += belowAllMeshes;
}

void EndStaticMeshes(PhysicsWorld& world) {
    for (StaticMeshCollider& collider : world.staticMeshes) {
        if (SlidesAlong(collider)) {
            PutColliderAt(collider, collider.position, collider.rotation);
        }
        collider.previousPosition = collider.position;
        collider.previousRotation = collider.rotation;
        collider.movedBefore = collider.moving;
        collider.moving = false;
    }
}

// ---- Free props

bool IsFast(const PhysicsWorld& world, const Prop& prop) {
    const float linear = world.rules.sleepLinearThreshold;
    const float angular = world.rules.sleepAngularThreshold;
    return Vec3LengthSquared(prop.velocity) > linear * linear ||
           Vec3LengthSquared(prop.angularVelocity) > angular * angular ||
           Vec3LengthSquared(prop.force) > 1e-5f;
}

void StopProp(Prop& prop) {
    prop.velocity = prop.angularVelocity = {};
    prop.forceAccumulator = prop.torqueAccumulator = {};
    prop.stepEndPosition = prop.position;
}

// By the speeds from before the forces.
void MoveProp(Prop& prop, float time) {
    const Vec3 velocity = prop.velocity + prop.forceAccumulator * (time * prop.inverseMass);
    const Vec3 angularVelocity =
        prop.angularVelocity + Transformed(prop.torqueAccumulator, prop.worldInverseInertia) * time;
    const Vec3 position = prop.position + prop.velocity * time;
    if (!IsFinite(position) || !IsFinite(velocity) || !IsFinite(angularVelocity)) {
        StopProp(prop);
        return;
    }
    prop.position = prop.stepEndPosition = position;
    TurnOrientation(prop.orientation, prop.angularVelocity, time);
    prop.velocity = velocity;
    prop.angularVelocity = angularVelocity;
}

void CoolFluid(const PhysicsWorld& world, Prop& prop) {
    const float difference = world.fluidTemperature - prop.fluidTemperature;
    const float rate = prop.radius > 0 ? std::min(1 / prop.radius, 0.01f) : 0.01f;
    prop.fluidTemperature = std::abs(difference) >= 0.001f
                                ? prop.fluidTemperature + difference * rate / world.subSteps
                                : world.fluidTemperature;
}

// Slow only because it turns round in the air.
bool IsAtPeak(const PhysicsWorld& world, const Prop& prop) {
    return world.gravity != 0 && !prop.resting && !prop.touchesGround && !prop.touchesProp &&
           Vec3LengthSquared(prop.velocity) > 0;
}

void IntegrateFreeProp(const PhysicsWorld& world, Prop& prop) {
    if (prop.fluid) {
        CoolFluid(world, prop);
    }
    if (IsFast(world, prop)) {
        if (prop.resting) { // a push doesn't wake it at once
            StopProp(prop);
            prop.resting = false;
        } else {
            MoveProp(prop, world.subStepTime);
            prop.restCountdown = std::max(prop.restCountdown, SubStepsToSleep(world) - 1);
        }
    } else if (prop.restCountdown > 0) {
        prop.restCountdown--;
        prop.resting = false;
        MoveProp(prop, world.subStepTime);
    } else if (IsAtPeak(world, prop)) {
        MoveProp(prop, world.subStepTime);
    } else {
        StopProp(prop);
        prop.resting = true;
    }
}

void IntegrateProps(PhysicsWorld& world) {
    for (Prop* prop : world.props) {
        prop->stepStartPosition = prop->position;
        prop->previousOrientation = prop->orientation;
        if (!prop->linked) {
            IntegrateFreeProp(world, *prop);
        }
    }
}

// ---- Links

void SolveLinks(PhysicsWorld& world, std::vector<SolverChain>& chains) {
    const auto solve = [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            SolveLinkChain(world, chains[i], world.subStepTime);
        }
    };
    // Enough bodies in a range to outweigh the hand-over to another thread.
    constexpr int propsInRange = 64;
    const int count = static_cast<int>(chains.size());
    const int props = static_cast<int>(world.props.size());
    ParallelFor(count, std::max(1, propsInRange * count / std::max(1, props)), solve);
    for (Prop* prop : world.props) {
        if (prop->linked) {
            prop->stepEndPosition = prop->position;
        }
    }
}

// ---- Waking

bool GroundMoves(const PhysicsWorld& world) {
    return std::any_of(world.staticMeshes.begin(), world.staticMeshes.end(),
                       [](const StaticMeshCollider& collider) { return collider.moving; });
}

// Which props wake what they touch. The whole of a machine does when a part of it moves: a lorry
// whose wheels turn would never start under a load that sleeps.
std::vector<char> FindWakers(const PhysicsWorld& world, const std::vector<SolverChain>& chains) {
    std::vector<char> wakers;
    // On a slow lift nothing gets fast: what the lift wakes hands it on.
    const bool groundMoves = GroundMoves(world);
    const int justWoken = WakefulSubSteps(world) - 1;
    for (const Prop* prop : world.props) {
        wakers.push_back(IsFast(world, *prop) || (groundMoves && !prop->resting && !prop->linked &&
                                                  prop->restCountdown >= justWoken));
    }
    for (const SolverChain& chain : chains) {
        if (std::any_of(chain.props.begin(), chain.props.end(),
                        [&](const Prop* prop) { return IsFast(world, *prop); })) {
            for (const Prop* prop : chain.props) {
                if (IsPropInWorld(world, *prop)) {
                    wakers[prop->listIndex] = true;
                }
            }
        }
    }
    return wakers;
}

bool MayWakeProps(const PhysicsWorld& world, int index, bool waker) {
    const Prop& prop = *world.props[index];
    if (prop.resting) { // it may wake itself
        return GroundMoves(world);
    }
    const auto& candidates = world.pairCandidates[index];
    return waker &&
           std::any_of(candidates.begin(), candidates.end(), [&](const PairCandidate& candidate) {
               return world.props[candidate.prop]->resting;
           });
}

void WakePropJob(const PhysicsWorld& world, int index, CollisionWorker& worker) {
    const Prop& prop = *world.props[index];
    if (prop.resting) {
        worker.envelope = ContactMargin(prop.radius) + wakingReach;
        for (const StaticMeshCollider& collider : world.staticMeshes) {
            if (collider.moving &&
                CollidePropWithStaticMesh(world, index, collider, CollisionMode::Test, worker)) {
                worker.touchedProps.push_back(index);
                return;
            }
        }
        return;
    }
    for (const PairCandidate& candidate : world.pairCandidates[index]) {
        const Prop& other = *world.props[candidate.prop];
        const bool sameGroup = prop.linked && other.linked && prop.linkGroup == other.linkGroup;
        worker.envelope = ContactMargin(std::min(prop.radius, other.radius)) + wakingReach;
        if (other.resting && !sameGroup && AreNear(world, index, candidate.prop) &&
            DispatchCollisionPair(world, index, candidate.prop, CollisionMode::Test, worker)) {
            worker.touchedProps.push_back(candidate.prop);
        }
    }
}

// A row that is hit moves as one: what still slept would be a wall for the one before it, and take
// the push away. The ground does so with pushes downwards.
void WakeRows(PhysicsWorld& world, const std::vector<int>& woken) {
    struct Shove {
        int prop = 0;
        Vec3 momentum;
        float mass = 0; // that goes on with it
    };
    std::vector<Shove> shoves;
    CollisionWorker worker;
    // Hands a push on to the second prop, if that gets fast by it.
    const auto shove = [&](int from, int to, const Vec3& momentum, float mass) {
        const Prop &prop = *world.props[from], &other = *world.props[to];
        Vec3 way = other.position - prop.position;
        way.y = world.gravity != 0 ? 0 : way.y;
        Vec3Normalize(way);
        const float push = Vec3Dot(momentum, way), all = mass + other.mass;
        worker.envelope = ContactMargin(std::min(prop.radius, other.radius)) + wakingReach;
        const bool isHit = push > 2 * world.rules.sleepLinearThreshold * all &&
                           AreNear(world, from, to) &&
                           DispatchCollisionPair(world, from, to, CollisionMode::Test, worker);
        if (isHit) {
            shoves.push_back({to, way * push, all});
        }
        return isHit;
    };
    for (const int index : woken) {
        for (const PairCandidate& candidate : world.pairCandidates[index]) {
            const Prop& hitter = *world.props[candidate.prop];
            if (MayCollide(*world.props[index], candidate, hitter)) {
                shove(candidate.prop, index, hitter.velocity * hitter.mass, hitter.mass);
            }
        }
    }
    for (size_t i = 0; i < shoves.size(); i++) {
        const Shove last = shoves[i];
        for (const PairCandidate& candidate : world.pairCandidates[last.prop]) {
            const Prop& other = *world.props[candidate.prop];
            if (other.resting && MayCollide(*world.props[last.prop], candidate, other) &&
                shove(last.prop, candidate.prop, last.momentum, last.mass)) {
                WakeProp(world, candidate.prop);
            }
        }
    }
}

// ---- Forces

void ResetForces(PhysicsWorld& world) {
    const float linear = world.rules.sleepLinearThreshold;
    const float angular = world.rules.sleepAngularThreshold;
    for (Prop* prop : world.props) {
        prop->torqueAccumulator = prop->forceAccumulator = prop->force = {};
        if (!prop->resting) {
            prop->forceAccumulator.y = world.gravity * prop->mass;
        }
        prop->moving = Vec3LengthSquared(prop->velocity) > 2 * linear * linear &&
                       Vec3LengthSquared(prop->angularVelocity) > 4 * angular * angular;
    }
}

// ---- Relaxing

// Moves the prop out of what it touches, by a part of the mean depth.
void PushOut(Prop& prop, CollisionWorker& worker) {
    float depth = 0;
    Vec3 way;
    for (const ContactPoint& contact : worker.contactPoints) {
        depth += std::abs(contact.depth);
        way += contact.normal * contact.depth;
    }
    if (depth > 1e-5f) {
        Vec3Normalize(way);
        prop.position += way * (depth * 0.05f);
    }
    worker.contactPoints.clear();
}

void RelaxPropJob(const PhysicsWorld& world, int index, CollisionWorker& worker) {
    Prop& prop = *world.props[index];
    const bool wasHeldBack = !(prop.displacement == prop.position - prop.stepStartPosition);
    if (prop.touchesProp && !prop.resting && prop.support >= 0 && wasHeldBack) {
        // What contacts have left of the way decides how much of it the prop goes.
        const float way = Vec3Length(prop.stepEndPosition - prop.stepStartPosition);
        const float left =
            way >= 0.001f ? std::min(Vec3Length(prop.displacement) / way, 1.0f) : 0.3f;
        const float share = left >= 1e-5f ? left * (3 / 7.0f) + 4 / 7.0f : 0.2f;
        prop.position = prop.stepStartPosition + prop.displacement * share;
        const Quat end = prop.finalOrientation;
        QuatSlerp(prop.orientation, prop.previousOrientation, end, share);
    }
    if (prop.touchesGround) {
        worker.envelope = 0;
        worker.contactPoints.clear();
        for (size_t plane = 0; plane < world.planes.size(); plane++) {
            if (world.planes[plane].response >= 0 &&
                CollidePropWithPlane(world, index, static_cast<int>(plane), CollisionMode::Contacts,
                                     worker)) {
                PushOut(prop, worker);
            }
        }
        for (const StaticMeshCollider& collider : world.staticMeshes) {
            if (collider.restitution >= 0 &&
                CollidePropWithStaticMesh(world, index, collider, CollisionMode::Contacts,
                                          worker)) {
                ApplySweptPosition(prop);
                PushOut(prop, worker);
            }
        }
    }
}

// ---- The step

// Scripts may have left numbers that no step can work with.
void MendProp(Prop& prop) {
    for (Vec3* speed : {&prop.velocity, &prop.angularVelocity, &prop.force, &prop.forcePoint,
                        &prop.forceAccumulator, &prop.torqueAccumulator}) {
        if (!IsFinite(*speed)) {
            *speed = {};
        }
    }
    if (!IsFinite(prop.position)) {
        Mat4GetTranslation(prop.displayMatrix, prop.position);
    }
    if (!(QuatLength(prop.orientation) > 0)) {
        prop.orientation = {};
    }
}

void BeginForces(PhysicsWorld& world) {
    const float pushes = 1 / world.subStepTime;
    for (Prop* prop : world.props) {
        // The forces from before last only until the first sub-step: with one alone they stay.
        if (world.subSteps > 1) {
            prop->forceAccumulator = prop->torqueAccumulator = {};
        }
        prop->forceAccumulator += prop->force * pushes;
        prop->torqueAccumulator += Cross(prop->forcePoint - prop->position, prop->force) * pushes;
    }
}

void RefreshProps(PhysicsWorld& world) {
    // Only those with a mesh are work enough for another thread.
    const bool anyMesh = std::any_of(world.props.begin(), world.props.end(), [](const Prop* prop) {
        return prop->shapeKind == PropShape::Mesh;
    });
    const int propsInRange = anyMesh ? 64 : 512;
    ParallelFor(static_cast<int>(world.props.size()), propsInRange, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            RefreshPropWorldState(*world.props[i]);
        }
    });
}

void RunSubStep(PhysicsWorld& world, StepWorkers& workers, std::vector<SolverChain>& chains) {
    IntegrateProps(world);
    StepParticles(world);
    SolveLinks(world, chains);
    RefreshProps(world);
    HoldBackFastProps(world);
    FindPropBoxes(world);
    for (Prop* prop : world.props) {
        prop->finalOrientation = prop->orientation;
        prop->displacement = prop->position - prop->stepStartPosition;
        prop->touchesGround = prop->touchesProp = false;
    }
    // Only props with something to do go to other threads. What is below the floor meets nothing.
    const auto runJobs = [&](const auto& isNeeded, const auto& job) {
        workers.props.clear();
        for (const int index : world.propOrder) {
            if (world.props[index]->position.y < world.floorLevel && isNeeded(index)) {
                workers.props.push_back(index);
            }
        }
        RunPropJobs(world, workers.props, workers, job);
    };

    if (world.staticIterations >= 0) {
        const std::vector<char> wakers = FindWakers(world, chains);
        runJobs([&](int prop) { return MayWakeProps(world, prop, wakers[prop]); },
                [&](int prop, CollisionWorker& worker) { WakePropJob(world, prop, worker); });
        WakeRows(world, workers.woken);
        workers.woken.clear();
    }
    ResetForces(world);
    runJobs([&](int prop) { return MayTouch(world, prop); },
            [&](int prop, CollisionWorker& worker) { CollidePropJob(world, prop, worker); });
    AnswerContacts(world, workers.foundContacts, chains);
    workers.foundContacts.clear();
    for (Prop* prop : world.props) {
        ApplySweptPosition(*prop);
    }
    runJobs(
        [&](int prop) {
            return world.props[prop]->touchesGround || world.props[prop]->touchesProp;
        },
        [&](int prop, CollisionWorker& worker) { RelaxPropJob(world, prop, worker); });
}

void BeginResults(PhysicsWorld& world) {
    world.contacts.clear();
    world.particleHits.assign(world.staticMeshes.size(), {.subSteps = 0});
}

// Adds to the results.
void RunPart(PhysicsWorld& world, const StepRules& rules) {
    assert(HasNumberedProps(world));
    const OneThread alone(!rules.physicsThreaded);
    world.rules = rules;
    world.subSteps = std::max(0, world.iterations);
    world.subStepTime = world.subSteps > 0 ? world.timeStep / world.subSteps : 0;
    for (ParticleHitRecord& hits : world.particleHits) {
        hits.subSteps += world.subSteps;
    }
    BeginStaticMeshes(world);

    if (world.subStepTime > 0) {
        for (Prop* prop : world.props) {
            MendProp(*prop);
        }
        RefreshProps(world);
        FindPairCandidates(world);
        FindNearFaces(world);
        BeginForces(world);
        BeginParticleStep(world);
        std::vector<SolverChain> chains = PrepareLinkChains(world);
        StepWorkers workers;
        for (int i = 0; i < world.subSteps; i++) {
            MoveStaticMeshes(world, static_cast<float>(i) / world.subSteps);
            RunSubStep(world, workers, chains);
        }
        ForgetNearFaces(world);
        world.earlierTimeStep = world.timeStep;
    }

    EndStaticMeshes(world);
    // While the step runs on a thread of its own, others draw by the display matrices.
    if (world.stepThread != std::this_thread::get_id()) {
        UpdatePropMatrices(world);
    }
}

} // namespace

void RunPhysicsStep(PhysicsWorld& world, const StepRules& rules) {
    WaitPhysicsStep(world);
    BeginResults(world);
    RunPart(world, rules);
}

void RunLongPhysicsStep(PhysicsWorld& world, const StepRules& rules, LongStep kind) {
    constexpr float longest = 0.1f; // three 60ths of a second
    constexpr float timeOfSecond = 60 * 0.035f;
    constexpr int mostParts = 500;
    WaitPhysicsStep(world);
    const float time = world.timeStep;
    if (!(time > longest)) {
        RunPhysicsStep(world, rules);
        return;
    }
    const int parts = static_cast<int>(std::min<float>(std::ceil(time / longest), mostParts));
    struct Way {
        Object3D* object = nullptr;
        Vec3 start, startRotation, end, endRotation;
    };
    std::vector<Way> ways; // of the ground
    for (const StaticMeshCollider& collider : world.staticMeshes) {
        Object3D& object = *collider.object;
        const Vec3 end = ObjectRotation(object);
        ways.push_back({&object, collider.previousPosition,
                        SameAnglesNear(collider.previousRotation, end), ObjectPosition(object),
                        end});
    }
    BeginResults(world);
    world.timeStep = time / static_cast<float>(parts);
    const double start = ClockSeconds();
    bool isInTime = true;
    for (int part = 1; part <= parts && isInTime; part++) {
        const float share = static_cast<float>(part) / static_cast<float>(parts);
        for (const Way& way : ways) {
            PutObjectAt(*way.object, way.start * (1 - share) + way.end * share,
                        way.startRotation * (1 - share) + way.endRotation * share);
        }
        RunPart(world, rules);
        isInTime = kind == LongStep::Whole || ClockSeconds() - start < time * share / timeOfSecond;
    }
    for (const Way& way : ways) { // the next step brings the ground there
        PutObjectAt(*way.object, way.end, way.endRotation);
    }
    world.timeStep = time;
}

void StartPhysicsStep(PhysicsWorld& world, std::function<void(PhysicsWorld&)> work) {
    WaitPhysicsStep(world);
    UpdatePropMatrices(world);
    world.stepJob = StartJob([&world, work = std::move(work)](JobControl&) {
        world.stepThread = std::this_thread::get_id();
        static_cast<void>(RunInMemory([&] { work(world); }));
        world.stepThread = std::thread::id();
    });
}

void UpdatePropMatrices(PhysicsWorld& world) {
    for (Prop* prop : world.props) {
        StorePropDisplayMatrices(*prop);
    }
}
