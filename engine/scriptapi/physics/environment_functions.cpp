// Physics environments: making, setting and stepping them.

#include <algorithm>
#include <cmath>

#include "engine/game/clone_banks.h"
#include "engine/game/scene_switches.h"
#include "engine/game/secondary_scenes.h"
#include "engine/math/near_angles.h"
#include "engine/mesh/normals.h"
#include "engine/physics/physics_step.h"
#include "engine/runtime/physics/deformables.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"
#include "engine/script/gate.h"
#include "engine/scriptapi/arguments/variable_arguments.h"
#include "engine/scriptapi/bodies/physics_arguments.h"
#include "engine/scriptapi/physics/all_scenes.h"
#include "engine/session/game_run.h"
#include "platform/system/machine.h"

namespace {

// A run share of each scene: by the number of the environment, which may be gone.
struct CollisionCallbacks {
    std::map<int, ScriptCallback> ofEnvironment;
};

// ---- Making and deleting

bool HasNumber(const ScriptCall& call) {
    return call.Int(0) >= 0 && call.Int(0) < maximumEnvironments;
}

void RemoveEnvironment(const ScriptCall& call) {
    PhysicsOf(call).environments.erase(call.Int(0));
}

PhysicsEnvironment& NewEnvironment(const ScriptCall& call) {
    const PhysicsSettings& settings = RunShare<PhysicsSettings>(call);
    PhysicsEnvironment& environment = MakeEnvironment(PhysicsOf(call), call.Int(0));
    SetWorldIterations(environment.world, settings.iterations);
    SetStaticIterations(environment.world, settings.staticIterations);
    return environment;
}

void NewEnvironmentOn(const ScriptCall& call, std::shared_ptr<Object3D> ground, float restitution,
                      float friction) {
    PhysicsEnvironment& environment = NewEnvironment(call);
    environment.hasOwnMesh = true;
    AddEnvironmentMesh(environment, std::move(ground), restitution, friction);
}

std::shared_ptr<Object3D> MergedGround(const ScriptCall& call) {
    std::shared_ptr<Object3D> ground =
        MeshMergerToObject(RunShare<FixedObjects>(call).fixedObjects);
    ComputeVertexNormals(*ground);
    return ground;
}

bool HasFixedObjects(const ScriptCall& call) {
    return !RunShare<FixedObjects>(call).fixedObjects.faces.empty();
}

int32_t CreateOnFixedObjects(ScriptCall& call) {
    RemoveEnvironment(call);
    if (!HasNumber(call) || !HasFixedObjects(call)) {
        return -1;
    }
    const PhysicsSettings& settings = RunShare<PhysicsSettings>(call);
    NewEnvironmentOn(call, MergedGround(call), settings.environmentRestitution,
                     settings.environmentFriction);
    return 0;
}

int32_t CreateWithParameters(ScriptCall& call) {
    if (!HasNumber(call) || !HasFixedObjects(call)) {
        return -1;
    }
    if (EnvironmentAt(call, 0) == nullptr) {
        NewEnvironmentOn(call, MergedGround(call), call.Float(1), call.Float(2));
    }
    return 0;
}

int32_t CreateOnWorldObject(ScriptCall& call) {
    SceneRecord& scene = CurrentScene(call);
    if (!HasNumber(call) || !IsWorldObject(scene, call.Int(1))) {
        return -1;
    }
    if (EnvironmentAt(call, 0) == nullptr) {
        const ObjectRef ground = {false, call.Int(1)};
        const Object3D& object = ObjectOf(scene, ground);
        NewEnvironmentOn(call,
                         IsStoredInsideOut(scene, ground) ? DuplicateObjectFlipped(object)
                                                          : DuplicateObject3D(object),
                         call.Float(2), call.Float(3));
    }
    return 0;
}

int32_t CreateEmpty(ScriptCall& call) {
    if (!HasNumber(call)) {
        return -1;
    }
    NewEnvironment(call);
    return 0;
}

int32_t Delete(ScriptCall& call) {
    if (FindEnvironment(call, 0) == nullptr) {
        return -1;
    }
    RemoveEnvironment(call);
    return 0;
}

// ---- Settings

template <auto field>
int32_t SetFloat(ScriptCall& call) {
    RunShare<PhysicsSettings>(call).*field = call.Float(0);
    return 0;
}

int32_t SetGround(ScriptCall& call) {
    PhysicsSettings& settings = RunShare<PhysicsSettings>(call);
    settings.environmentRestitution = call.Float(0);
    settings.environmentFriction = call.Float(1);
    return 0;
}

int32_t SetGravity(ScriptCall& call) {
    if (const auto environment = EnvironmentAt(call, 0)) {
        SetWorldGravity(environment->world, call.Float(1));
    }
    return 0;
}

// More sub-steps than this would only keep the game waiting.
int32_t SetIterations(ScriptCall& call) {
    constexpr int mostIterations = 1000;
    RunShare<PhysicsSettings>(call).iterations = std::clamp(call.Int(0), -1, mostIterations) + 1;
    return 0;
}

int32_t SetStaticSteps(ScriptCall& call) {
    RunShare<PhysicsSettings>(call).staticIterations = call.Int(0);
    return 0;
}

int32_t SetRestSpeeds(ScriptCall& call) {
    StepRules& rules = RunShare<PhysicsSettings>(call).step;
    rules.sleepLinearThreshold = call.Float(0);
    rules.sleepAngularThreshold = call.Float(1);
    return 0;
}

int32_t SetFullProcessing(ScriptCall& call) {
    RunShare<PhysicsSettings>(call).fullProcessing = call.Int(0) == 1;
    return 0;
}

int32_t SetSingleThread(ScriptCall& call) {
    RunShare<PhysicsSettings>(call).step.physicsThreaded = call.Int(0) != 1;
    return 0;
}

int32_t SetPartitionDegree(ScriptCall& call) {
    RunShare<PhysicsSettings>(call).spherePartitionDegree = call.Int(0);
    return 0;
}

// ---- Steps

constexpr float timeOfFrame = 0.035f;

// Scripts that run after a step may end the environment, or free the scene.
struct SteppedEnvironment {
    ScriptCall& call;
    std::shared_ptr<SceneRecord> scene;
    int number;
    std::shared_ptr<PhysicsEnvironment> environment; // null: there is none

    explicit SteppedEnvironment(ScriptCall& call)
        : call(call),
          scene(KeepScene(*call.session, &CurrentScene(call))),
          number(call.Int(0)),
          environment(EnvironmentAt(call, 0)) {}

    ScenePhysics& Physics() const { return SceneRunShare<ScenePhysics>(*scene); }
    bool IsThere() const {
        return environment != nullptr && FindEnvironment(Physics(), number) == environment;
    }

    void RunCollisionFunction() const {
        const auto& callbacks = SceneRunShare<CollisionCallbacks>(*scene).ofEnvironment;
        const auto found = callbacks.find(number);
        if (found != callbacks.end()) {
            RunCallback(*call.session, ScriptCallback(found->second));
        }
    }

    // Its own mesh goes with the keyframes of a world object, while those of the object with the
    // environment's number are played. True: it has gone.
    bool FollowKeyframes(float frames) const {
        const auto mover =
            environment->mover != 0 ? FindObjectById(*scene, environment->mover) : std::nullopt;
        const KeyframeTrack& track = scene->keyframeTrack;
        if (!mover || mover->added || mover->index >= std::ssize(track.worldObjects)) {
            return false;
        }
        const auto& keys = track.worldObjects[mover->index].keys;
        const auto count = static_cast<int>(keys.size());
        if (count == 0) {
            return false;
        }
        float& time = environment->keyTime;
        const bool isPlayed = IsWorldObject(*scene, number) && scene->worldAnimated[number] != 0;
        if (isPlayed) {
            const int key = static_cast<int>(time) % count;
            const ObjectPlace place =
                MixKeys(keys[key], keys[(key + 1) % count], time - std::floor(time));
            PutObject(*scene->worldObjects[mover->index], place);
            if (environment->hasOwnMesh) {
                PutObject(*environment->meshes[0], place);
            }
        }
        const auto length = static_cast<float>(count);
        const double passed = 0.001 * frames * track.animationSpeed; // a float could overflow
        time = static_cast<float>(std::fmod(time + passed, length));
        time += time < 0 ? length : 0; // they can be played backwards
        return isPlayed && environment->hasOwnMesh;
    }

    // True: the environment's own mesh follows keyframes.
    bool Begin(float time) const {
        RemoveForsakenBodies(*environment);
        const float frames = std::isfinite(time) ? time : 0;
        SetWorldTimeStep(environment->world, frames * timeOfFrame);
        MoveHolders(*scene, *environment);
        return FollowKeyframes(frames);
    }

    void Step(float time) const {
        Begin(time);
        RunLongPhysicsStep(environment->world, RunShare<PhysicsSettings>(call).step, LongSteps());
        RunCollisionFunction();
    }

    // Films and animations have all the time that they need.
    LongStep LongSteps() const {
        return call.session->game->fixedFrameStep > 0 ? LongStep::Whole : LongStep::InTime;
    }

    // Steps of one frame each, as many as have passed. In each, ground that moves goes its share of
    // the way that it has left: so its speed is even, however uneven the frames are.
    void StepFrames(float time) const {
        constexpr float mostFrames = 60; // of a call; the rest of a longer pause is dropped
        constexpr int framesInAnyCase = 3;
        const double start = ClockSeconds();
        float& left = environment->stepAccumulator;
        left = std::isfinite(time) ? std::min(left + time, mostFrames) : left;
        for (int i = 1; left > 1 && IsThere() && ScriptGoesOn(call.context); i++) {
            WaitPhysicsStep(environment->world); // the collision function may have started one
            std::vector<ObjectPlace> ends;
            for (const StaticMeshCollider& mesh : environment->world.staticMeshes) {
                const ObjectPlace& end = ends.emplace_back(PlaceOf(*mesh.object));
                const Vec3 rotation = SameAnglesNear(mesh.previousRotation, end.rotation);
                PutObject(*mesh.object, {MixKeys(mesh.previousPosition, end.position, 1 / left),
                                         MixKeys(rotation, end.rotation, 1 / left)});
            }
            const bool followsKeys = Begin(1);
            RunPhysicsStep(environment->world, RunShare<PhysicsSettings>(call).step);
            for (size_t number = followsKeys ? 1 : 0; number < ends.size(); number++) {
                PutObject(*environment->meshes[number], ends[number]);
            }
            left -= 1;
            RunCollisionFunction();
            const bool isLate = i >= framesInAnyCase && ClockSeconds() - start > i / 60.0;
            if (isLate && LongSteps() == LongStep::InTime) {
                left -= std::floor(left);
            }
        }
    }

    // What a step on another thread has left to do.
    void FinishThreadedStep() const {
        if (environment->owesCallback) {
            environment->owesCallback = false;
            UpdatePropMatrices(environment->world);
            UpdateDeformables(*scene, Physics());
            RunCollisionFunction();
        }
    }

    void PlaceObjects() const {
        if (IsThere()) {
            PlaceObjectsByBodies(*scene, Physics(), number);
            UpdateDeformables(*scene, Physics());
        }
    }
};

int32_t Calculate(ScriptCall& call) {
    const SteppedEnvironment stepped(call);
    if (stepped.IsThere()) {
        stepped.FinishThreadedStep();
    }
    if (stepped.IsThere()) {
        RunShare<PhysicsSettings>(call).fullProcessing ? stepped.StepFrames(call.Float(1))
                                                       : stepped.Step(call.Float(1));
        stepped.PlaceObjects();
    }
    return 0;
}

int32_t CalculateThreaded(ScriptCall& call) {
    const SteppedEnvironment stepped(call);
    if (stepped.IsThere()) {
        stepped.FinishThreadedStep();
    }
    if (stepped.IsThere()) {
        StepRules rules = RunShare<PhysicsSettings>(call).step;
        rules.physicsThreaded = false; // the script and its drawing need the cores
        stepped.Begin(call.Float(1));
        stepped.environment->owesCallback = true;
        StartPhysicsStep(stepped.environment->world,
                         [rules, kind = stepped.LongSteps()](PhysicsWorld& world) {
                             RunLongPhysicsStep(world, rules, kind);
                         });
    }
    return 0;
}

int32_t WaitThreaded(ScriptCall& call) {
    const SteppedEnvironment stepped(call);
    if (stepped.IsThere()) {
        stepped.FinishThreadedStep();
    }
    if (stepped.IsThere()) {
        UpdatePropMatrices(stepped.environment->world); // the script may have moved bodies
        stepped.PlaceObjects();
    }
    return 0;
}

int32_t SetCollisionFunction(ScriptCall& call) {
    SceneRunShare<CollisionCallbacks>(CurrentScene(call)).ofEnvironment[call.Int(0)] =
        NamedFunction(call, 1);
    return 0;
}

int32_t UnsetCollisionFunction(ScriptCall& call) {
    SceneRunShare<CollisionCallbacks>(CurrentScene(call)).ofEnvironment.erase(call.Int(0));
    return 0;
}

// ---- The end of a game

void EndBodies(Session& session) {
    ForEachScene(session, [](SceneRecord& scene) {
        ForgetBodies(scene, SceneRunShare<ScenePhysics>(scene));
    });
    for (std::vector<Clone>& bank : SessionShare<CloneBanks>(session).cloneBanks) {
        std::ranges::for_each(bank, ForgetBody);
    }
}

void ResetStepSettings(Session& session) {
    PhysicsSettings& settings = RunShare<PhysicsSettings>(session);
    const PhysicsSettings fresh;
    settings.iterations = fresh.iterations;
    settings.step = fresh.step;
}

constexpr ScriptHandler handlers[] = {
    {"createEnvPhysic", CreateOnFixedObjects},
    {"createEnvPhysicParams", CreateWithParameters},
    {"createEnvPhysicWOParams", CreateOnWorldObject},
    {"createEnvPhysicVoid", CreateEmpty},
    {"deleteEnvPhysic", Delete},
    {"setEnvParams", SetGround},
    {"setEnvGravity", SetGravity},
    {"setIterations", SetIterations},
    {"setStatic", SetStaticSteps},
    {"setStaticMinValues", SetRestSpeeds},
    {"setFullProcessingPhysic", SetFullProcessing},
    {"setSingleThreadPhysic", SetSingleThread},
    {"setSpherePartitionDegree", SetPartitionDegree},
    {"setKMass", SetFloat<&PhysicsSettings::kMass>},
    {"setMulMass", SetFloat<&PhysicsSettings::mulMass>},
    {"setCollisionLimit", SetFloat<&PhysicsSettings::collisionLimit>},
    // The solver has no use for these.
    {"setApproximation", Answer<0>},
    {"enableScaleTime", Answer<0>},
    {"setScaleTimeParams", Answer<0>},

    {"calculateEnvPhysic", Calculate},
    {"calculateThreadedEnvPhysic", CalculateThreaded},
    {"waitThreadedEnvPhysic", WaitThreaded},
    {"setCollisionFunctionEnvPhysic", SetCollisionFunction},
    {"unsetCollisionFunctionEnvPhysic", UnsetCollisionFunction},
};

} // namespace

void BindPhysicsEnvironmentFunctions(Session& session) {
    BindHandlers(session, handlers);
    AddGameHook(session, GameMoment::Stop, EndBodies);
    SessionShare<SettingsResets>(session).resets.push_back(ResetStepSettings);
}
