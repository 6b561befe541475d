// What the bodies of an environment collide with and swim in, and how scripts move it.

#include "engine/game/scene_switches.h"
#include "engine/mesh/transforms.h"
#include "engine/physics/planes.h"
#include "engine/scene/clone_places.h"
#include "engine/scene/secondary_scene.h"
#include "engine/scriptapi/bodies/physics_arguments.h"

namespace {

// ---- Copies of objects

int32_t PutCopy(const ScriptCall& call, PhysicsEnvironment& environment, ObjectId object,
                std::shared_ptr<Object3D> mesh, float restitution) {
    mesh->status = 0;
    EnvironmentCopy& copy = PhysicsOf(call).copies[object];
    copy.index = AddEnvironmentMesh(environment, mesh, restitution,
                                    RunShare<PhysicsSettings>(call).environmentFriction);
    copy.mesh = std::move(mesh);
    return 0;
}

float GroundRestitution(const ScriptCall& call) {
    return RunShare<PhysicsSettings>(call).environmentRestitution;
}

int32_t AddWorldMesh(ScriptCall& call) {
    SceneRecord& scene = CurrentScene(call);
    const auto environment = EnvironmentAt(call, 0);
    if (environment == nullptr || !IsWorldObject(scene, call.Int(1))) {
        return 0;
    }
    const ObjectRef place = {false, call.Int(1)};
    const Object3D& object = ObjectOf(scene, place);
    return PutCopy(call, *environment, scene.worldStates[place.index].id,
                   IsStoredInsideOut(scene, place) ? DuplicateObjectFlipped(object)
                                                   : DuplicateObject3D(object),
                   GroundRestitution(call));
}

// `source` is whose mesh is copied, to where the added object of the second argument stands.
int32_t AddMeshOf(const ScriptCall& call, int source, float restitution) {
    SceneRecord& scene = CurrentScene(call);
    const auto environment = FindEnvironment(call, 0);
    if (environment == nullptr || source < 0) {
        return environment == nullptr ? -1 : 0;
    }
    std::shared_ptr<Object3D> copy = DuplicateObject3D(MeshOf(scene, {true, source}));
    PutObjectWhere(*copy, *scene.addedObjects[call.Int(1)]);
    return PutCopy(call, *environment, scene.addedStates[call.Int(1)].id, std::move(copy),
                   restitution);
}

int32_t AddAddedMesh(ScriptCall& call) {
    return CheckAddedObject(call, 1, CurrentScene(call))
               ? AddMeshOf(call, call.Int(1), GroundRestitution(call))
               : 0;
}

// Water is ground whose response is minus its viscosity.
int32_t AddWaterMesh(ScriptCall& call) {
    return CheckAddedObject(call, 1, CurrentScene(call))
               ? AddMeshOf(call, call.Int(1), -call.Float(2))
               : 0;
}

int32_t AddStandInMesh(ScriptCall& call) {
    const SceneRecord& scene = CurrentScene(call);
    return CheckAddedObject(call, 1, scene)
               ? AddMeshOf(call, StandInOf(scene, call.Int(1)), GroundRestitution(call))
               : 0;
}

int32_t AddCloneMesh(ScriptCall& call) {
    SceneRecord& scene = CurrentScene(call);
    const auto environment = FindEnvironment(call, 0);
    const Clone* clone = environment != nullptr ? CloneAt(call, 1) : nullptr;
    if (clone == nullptr || clone->kind != CloneKind::AddedObject) {
        return environment == nullptr ? -1 : 0;
    }
    if (!IsAddedObject(scene, clone->source)) {
        return call.Fail(noSuchAddedObject, 0);
    }
    std::shared_ptr<Object3D> copy = ScaledCopy(MeshOf(scene, {true, clone->source}), clone->scale);
    PutObject(*copy, PlaceOf(*clone));
    return PutCopy(call, *environment, scene.addedStates[clone->source].id, std::move(copy),
                   GroundRestitution(call));
}

int32_t AddSecondaryMesh(ScriptCall& call) {
    SceneRecord& scene = CurrentScene(call);
    const auto environment = FindEnvironment(call, 0);
    SecondaryScene* secondary = environment != nullptr ? FindSecondary(call, 1) : nullptr;
    if (secondary == nullptr) {
        return -1;
    }
    if (!IsAddedObject(*secondary->scene, call.Int(3))) {
        return call.Fail("No added matching in secondary.");
    }
    if (!CheckAddedObject(call, 2, scene)) {
        return -1;
    }
    const ObjectRef source = {true, call.Int(3)};
    std::shared_ptr<Object3D> copy = DuplicateObject3D(MeshOf(*secondary->scene, source));
    PutObjectWhere(*copy, ObjectOf(*secondary->scene, source));
    return PutCopy(call, *environment, scene.addedStates[call.Int(2)].id, std::move(copy),
                   GroundRestitution(call));
}

int32_t GetCopyIndex(ScriptCall& call) {
    const AddedObjectState* state = FindAddedState(call, 0);
    const auto& copies = PhysicsOf(call).copies;
    const auto copy = state != nullptr ? copies.find(state->id) : copies.end();
    return copy != copies.end() ? copy->second.index : 0;
}

// For the ground of the environments that are made next.
int32_t AddFixedStandIn(ScriptCall& call) {
    SceneRecord& scene = CurrentScene(call);
    if (!CheckAddedObject(call, 0, scene)) {
        return 0;
    }
    const Object3D& object = *scene.addedObjects[call.Int(0)];
    if (!IsAddedObject(scene, object.collisionSource)) {
        const Object3D& shape = ObjectOf(scene, {true, CollisionSourceOf(scene, call.Int(0))});
        MeshMergerAddObjectTransformed(RunShare<FixedObjects>(call).fixedObjects, shape,
                                       StandingPlacement(object));
    }
    return 0;
}

// ---- Planes and water

// A full environment, or a plane without a direction, stays as it is.
constexpr size_t maximumPlanes = 128;

template <bool isWater>
int32_t AddEndlessPlane(ScriptCall& call) {
    const auto environment = EnvironmentAt(call, 0);
    if (environment == nullptr || environment->world.planes.size() >= maximumPlanes) {
        return 0;
    }
    const PhysicsSettings& settings = RunShare<PhysicsSettings>(call);
    const auto add = isWater ? AddWaterPlaneToWorld : AddPlaneToWorld;
    (void)add(environment->world, call.Float(1), call.Float(2), call.Float(3), call.Float(4),
              isWater ? call.Float(5) : settings.environmentRestitution,
              settings.environmentFriction);
    return 0;
}

int32_t SetFluid(ScriptCall& call) {
    const auto environment = FindEnvironment(call, 0);
    if (environment == nullptr) {
        return -1;
    }
    environment->world.fluidViscosity = call.Float(1);
    environment->world.fluidTemperature = call.Float(2);
    environment->world.fluidDistance = call.Float(3);
    return 0;
}

float GetLowest(ScriptCall& call) {
    constexpr float withoutEnvironment = 10000000;
    const auto environment = EnvironmentAt(call, 0);
    return environment != nullptr ? environment->world.floorLevel : withoutEnvironment;
}

// ---- Moving

enum class Part { Position, Rotation };

// It keeps the scale that a matrix gives it.
void Move(Object3D& object, Part part, const Vec3& value) {
    ObjectPlace place = PlaceOf(object);
    (part == Part::Position ? place.position : place.rotation) = value;
    Object3D scaled;
    scaled.placedByMatrix = object.placedByMatrix;
    const Mat4 shape = object.placedByMatrix ? ShapeOfPlacement(object) : Mat4();
    PutObject(object, place);
    if (scaled.placedByMatrix) {
        Mat4Multiply(scaled.placementMatrix, shape, StandingPlacement(object));
        Mat4RotationPart(scaled.placementMatrix, scaled.placementRotation);
        PutObjectWhere(object, scaled);
    }
}

template <Part part>
int32_t MoveOwnMesh(ScriptCall& call) {
    const auto environment = FindEnvironment(call, 0);
    if (environment == nullptr) {
        return -1;
    }
    if (environment->hasOwnMesh) {
        Move(*environment->meshes[0], part, VectorFrom(call, 1));
    }
    return 0;
}

// An object and its copy in the environment.
template <bool isAdded, Part part>
int32_t MoveObjectAndCopy(ScriptCall& call) {
    SceneRecord& scene = CurrentScene(call);
    const auto environment = FindEnvironment(call, 0);
    if (environment == nullptr) {
        return -1;
    }
    if (!(isAdded ? CheckAddedObject : CheckWorldObject)(call, 1, scene)) {
        return 0;
    }
    const ObjectRef reference = {isAdded, call.Int(1)};
    Object3D& object = *(isAdded ? scene.addedObjects : scene.worldObjects)[reference.index];
    const ObjectId id = StateOf(scene, reference).id;
    Move(object, part, VectorFrom(call, 2));
    const auto& copies = PhysicsOf(call).copies;
    const auto copy = copies.find(id);
    if (copy == copies.end()) {
        return call.Fail(notInitialized);
    }
    WaitPhysicsSteps(PhysicsOf(call));
    PutObject(*copy->second.mesh, PlaceOf(object));
    environment->mover = isAdded ? 0 : id;
    return 0;
}

int32_t FollowWorldObject(ScriptCall& call) {
    SceneRecord& scene = CurrentScene(call);
    const auto environment = FindEnvironment(call, 0);
    if (environment == nullptr) {
        return -1;
    }
    if (IsWorldObject(scene, call.Int(1))) {
        environment->mover = scene.worldStates[call.Int(1)].id;
        if (environment->hasOwnMesh) {
            PutObject(*environment->meshes[0], PlaceOf(*scene.worldObjects[call.Int(1)]));
        }
    }
    return 0;
}

Object3D* CopyOfAdded(const ScriptCall& call) {
    SceneRecord& scene = CurrentScene(call);
    const auto& copies = PhysicsOf(call).copies;
    const auto copy = IsAddedObject(scene, call.Int(0))
                          ? copies.find(scene.addedStates[call.Int(0)].id)
                          : copies.end();
    WaitPhysicsSteps(PhysicsOf(call));
    return copy != copies.end() ? copy->second.mesh.get() : nullptr;
}

int32_t PutCopyAt(ScriptCall& call) {
    if (Object3D* copy = CopyOfAdded(call)) {
        PutObject(*copy, {call.Vector(1), call.Vector(2)});
    }
    return 0;
}

int32_t SetCopyKeys(ScriptCall& call) {
    if (Object3D* copy = CopyOfAdded(call)) {
        copy->physicsKey1 = call.Int(1);
        copy->physicsKey2 = call.Int(2);
        copy->physicsKeyBlend = call.Float(3);
    }
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"addObjToEnvPhysic", AddWorldMesh},
    {"addWorldToEnvPhysic", AddWorldMesh},
    {"addAddedToEnvPhysic", AddAddedMesh},
    {"addWaterAddedToEnvPhysic", AddWaterMesh},
    {"addCloneToEnvPhysic", AddCloneMesh},
    {"addAddedImpostorsToEnvPhysic", AddStandInMesh},
    {"addSecondaryAddedToEnvPhysic", AddSecondaryMesh},
    {"addFixedObjectAddedImpostors", AddFixedStandIn},
    {"getAddedIndexCollisionMesh", GetCopyIndex},

    {"addPlane", AddEndlessPlane<false>},
    {"addPlaneWater", AddEndlessPlane<true>},
    {"setEnvParamsFluid", SetFluid},
    {"ydownEnvPhysic", GetLowest},

    {"setEnvPosition", MoveOwnMesh<Part::Position>},
    {"setEnvRotation", MoveOwnMesh<Part::Rotation>},
    {"setEnvAddPosition", MoveObjectAndCopy<true, Part::Position>},
    {"setEnvAddRotation", MoveObjectAndCopy<true, Part::Rotation>},
    {"setEnvWOPosition", MoveObjectAndCopy<false, Part::Position>},
    {"setEnvWORotation", MoveObjectAndCopy<false, Part::Rotation>},
    {"setEnvTransformationWO", FollowWorldObject},
    {"setPositionRotationAddedEnvPhysic", PutCopyAt},
    {"setKeysAddedEnvPhysic", SetCopyKeys},
};

} // namespace

void BindPhysicsGroundFunctions(Session& session) {
    BindHandlers(session, handlers);
}
