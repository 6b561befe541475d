// The bodies of added objects, clones and impostors: making them, pushing them and asking them.

#include "engine/game/draw_sequence.h"
#include "engine/game/secondary_scenes.h"
#include "engine/mesh/face_tags.h"
#include "engine/physics/props.h"
#include "engine/physics/world_props.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_buffers.h"
#include "engine/scene/scene_record.h"
#include "engine/scriptapi/arguments/overbounds.h"
#include "engine/scriptapi/bodies/physics_arguments.h"
#include "engine/shapes/primitives.h"
#include "platform/basics/text_numbers.h"

namespace {

constexpr float weight = 9.81f; // of a unit of mass

// ---- Which body a function means. All report one that isn't there.

using BodyFinder = Prop* (*)(const ScriptCall&, int argument);

Prop* ImpostorBodyAt(const ScriptCall& call, int argument) {
    const auto& impostors = PhysicsOf(call).impostors;
    const auto impostor = impostors.find(call.Int(argument));
    WaitPhysicsSteps(PhysicsOf(call));
    return impostor != impostors.end() ? impostor->second.body.get() : nullptr;
}

// The handler of a function whose first argument names the body. `work` may give the result.
template <BodyFinder find, auto work>
auto OfBody(ScriptCall& call) {
    using Given = decltype(work(call, std::declval<Prop&>()));
    using Result = std::conditional_t<std::is_same_v<Given, float>, float, int32_t>;
    Prop* body = find(call, 0);
    if (body == nullptr) {
        return static_cast<Result>(call.Fail(notInitialized));
    }
    if constexpr (std::is_void_v<Given>) {
        work(call, *body);
        return Result{0};
    } else {
        return static_cast<Result>(work(call, *body));
    }
}

// ---- Pushes. A force is a change of speed, times the mass.

int StaticSteps(const ScriptCall& call) {
    return RunShare<PhysicsSettings>(call).staticIterations;
}

void Push(Prop& body, const Vec3& acceleration, const Vec3& point, int waits) {
    body.force = acceleration * body.mass;
    body.forcePoint = point;
    body.resting = false;
    body.restCountdown = waits;
}

void Stop(Prop& body) {
    body.velocity = body.angularVelocity = {};
}

void Drop(Prop& body, int waits) {
    Push(body, {0, weight, 0}, body.position, waits);
    Stop(body);
}

// Takes back the push that a fall begins with. Gravity comes with the second part of the next step.
void SetVelocity(const ScriptCall& call, Prop& body) {
    body.velocity = call.Vector(1);
    if (body.force == Vec3{0, weight, 0} * body.mass) {
        body.force = {};
        body.restCountdown = std::max(body.restCountdown, 2);
    }
}

void MakeDynamic(const ScriptCall& call, Prop& body) {
    Drop(body, StaticSteps(call));
}

void MakeDynamicWaiting(const ScriptCall& call, Prop& body) {
    Drop(body, call.Int(1));
}

void Awake(const ScriptCall& call, Prop& body) {
    body.resting = false;
    body.restCountdown = StaticSteps(call);
}

void MakeFloating(const ScriptCall& call, Prop& body) {
    Awake(call, body);
    Stop(body);
}

void PushFromBehind(const ScriptCall& call, Prop& body) {
    const Vec3 way = VectorFrom(call, 1);
    Vec3 direction = way;
    Vec3Normalize(direction);
    Push(body, way * weight, body.position - direction * body.radius, StaticSteps(call));
}

void SetForce(const ScriptCall& call, Prop& body) {
    Push(body, VectorFrom(call, 1), body.position, StaticSteps(call));
}

void SetForceAtPoint(const ScriptCall& call, Prop& body) {
    Push(body, call.Vector(2), body.position + call.Vector(1), StaticSteps(call));
}

void MakeStatic(const ScriptCall&, Prop& body) {
    body.resting = true;
    body.restCountdown = 0;
    Stop(body);
}

void MakeFluid(const ScriptCall& call, Prop& body) {
    body.fluid = true;
    body.fluidViscosity = call.Float(1);
    body.fluidTemperature = call.Float(2);
}

// What sleeps on the body wakes.
void LeaveWhatLiesOn(const ScriptCall& call, const Prop& body) {
    for (const auto& [number, environment] : PhysicsOf(call).environments) {
        if (IsPropInWorld(environment->world, body)) {
            WakeNeighbours(environment->world, body);
        }
    }
}

void SetColliding(const ScriptCall& call, Prop& body) {
    const bool isOff = call.Int(1) != 1;
    if (isOff != body.collisionOff) {
        LeaveWhatLiesOn(call, body);
    }
    body.collisionOff = isOff;
}

void SetGroupCollision(const ScriptCall& call, Prop& body) {
    body.collidesWithGroup = call.Int(1) == 1;
}

// ---- What a body is like

int IsStatic(const ScriptCall&, Prop& body) {
    return body.resting ? 1 : 0;
}

void SetMass(const ScriptCall& call, Prop& body) {
    SetPropMass(body, call.Float(1) * RunShare<PhysicsSettings>(call).kMass);
    SetPropRestitution(body, ThreadShare<PropDefaults>(call).defaultPropResponse);
    ResetPropMotion(body);
    ComputePropInertia(body);
}

void SetRestitution(const ScriptCall& call, Prop& body) {
    SetPropRestitution(body, call.Float(1));
    ResetPropMotion(body);
    ComputePropInertia(body);
}

float GetMass(const ScriptCall&, Prop& body) {
    return body.mass;
}

template <Vec3 Prop::*field>
void GetVector(const ScriptCall& call, Prop& body) {
    call.SetVector(1, body.*field);
}

template <Vec3 Prop::*field>
void SetVector(const ScriptCall& call, Prop& body) {
    body.*field = call.Vector(1);
}

void SetPosition(const ScriptCall& call, Prop& body) {
    const Vec3 position = call.Vector(1);
    if (position != body.position) {
        LeaveWhatLiesOn(call, body);
    }
    body.position = position;
}

float GetSpeed(ScriptCall& call) {
    const Prop* body = AddedBodyAt(call, 0);
    if (body == nullptr) {
        return call.Int(0) < 0 ? static_cast<float>(call.Fail(notInitialized)) : -1;
    }
    return Vec3Length(body->velocity);
}

template <auto matrixOf>
void GetMatrix(const ScriptCall& call, Prop& body) {
    Mat4 matrix;
    call.SetMatrix(1, matrixOf(body, matrix));
}

void GetOrientation(const ScriptCall& call, Prop& body) {
    Mat4 matrix;
    call.SetVector(1, PlaceOfMatrix(GetPropOrientationMatrix(body, matrix)).rotation);
}

void SetOrientation(const ScriptCall& call, Prop& body) {
    const Vec3 angles = call.Vector(1);
    Quat orientation;
    QuatFromEulerDegrees(orientation, angles.x, angles.y, angles.z);
    if (orientation != body.orientation) {
        LeaveWhatLiesOn(call, body);
    }
    body.orientation = orientation;
}

int32_t DrawWithMatrix(ScriptCall& call) {
    if (const Prop* body = AddedBodyAt(call, 0)) {
        GetPropMatrix(*body, ThreadShare<DrawSequence>(call).drawMatrix);
    }
    return 0;
}

// ---- Added objects

int32_t AddToObject(ScriptCall& call) {
    if (EnvironmentAt(call, 0) != nullptr) {
        AddPropFromAdded(CurrentScene(call), PhysicsOf(call), call.Int(0), call.Int(1),
                         BodyRulesOf(call));
    }
    return 0;
}

int32_t TakeFromObject(ScriptCall& call) {
    const Prop* body = AddedBodyAt(call, 1);
    if (body == nullptr) {
        return call.Fail(notInitialized);
    }
    const auto environment = EnvironmentAt(call, 0);
    if (environment != nullptr && IsPropInWorld(environment->world, *body)) {
        ReleaseObjectBody(CurrentScene(call), PhysicsOf(call), call.Int(1));
    }
    return 0;
}

int32_t SetLod(ScriptCall& call) {
    RunShare<PhysicsSettings>(call).lodForPhysics = call.Int(0) != 0;
    return 0;
}

// ---- Clones

int32_t AddToClone(ScriptCall& call) {
    Clone* clone = CloneAt(call, 1);
    if (clone == nullptr || clone->kind != CloneKind::AddedObject) {
        return -1;
    }
    if (EnvironmentAt(call, 0) != nullptr) {
        AddPropFromClone(CurrentScene(call), PhysicsOf(call), call.Int(0), *clone, call.Int(2),
                         BodyRulesOf(call));
    }
    return 0;
}

// It stays where the body has brought it. False: the body isn't in this environment.
template <class Owner>
bool ReleaseCopy(const ScriptCall& call, Owner& owner, std::shared_ptr<Prop>& body) {
    const auto environment = EnvironmentAt(call, 0);
    if (environment == nullptr || !IsPropInWorld(environment->world, *body)) {
        return false;
    }
    const ObjectPlace place = PlaceOfMatrix(body->displayMatrix);
    owner.position = place.position;
    owner.rotation = place.rotation;
    RemoveBody(*environment, *body);
    return true;
}

int32_t TakeFromClone(ScriptCall& call) {
    Clone* clone = CloneAt(call, 1);
    if (clone == nullptr || clone->prop == nullptr) {
        return call.Fail(notInitialized);
    }
    if (ReleaseCopy(call, *clone, clone->prop)) {
        clone->prop.reset();
    }
    return 0;
}

// ---- Impostors: bodies without an object

int32_t AddImpostor(ScriptCall& call) {
    constexpr int maximumImpostors = 8192;
    const int number = call.Int(1);
    if (number < 0 || number >= maximumImpostors) {
        return call.Fail(notInitialized);
    }
    if (!CheckAddedObject(call, 2, CurrentScene(call))) {
        return -1;
    }
    (void)EnvironmentAt(call, 0); // no step runs meanwhile
    ImpostorBody& impostor = PhysicsOf(call).impostors[number];
    impostor.position = call.Vector(3);
    impostor.rotation = call.Vector(4);
    AddPropFromImpostor(CurrentScene(call), PhysicsOf(call), call.Int(0), impostor, call.Int(2),
                        call.Int(5), BodyRulesOf(call));
    return 0;
}

int32_t TakeImpostor(ScriptCall& call) {
    if (ImpostorBodyAt(call, 1) == nullptr) {
        return call.Fail(notInitialized);
    }
    ImpostorBody& impostor = PhysicsOf(call).impostors[call.Int(1)];
    if (ReleaseCopy(call, impostor, impostor.body)) {
        impostor.body.reset();
    }
    return 0;
}

int32_t RemoveAllImpostors(ScriptCall& call) {
    ScenePhysics& physics = PhysicsOf(call);
    WaitPhysicsSteps(physics);
    physics.impostors.clear();
    for (const auto& [number, environment] : physics.environments) {
        RemoveForsakenBodies(*environment);
    }
    return 0;
}

void DropImpostor(const ScriptCall& call, Prop& body) {
    Push(body, {0, weight, 0}, body.position + Vec3{0, 1, 0}, StaticSteps(call));
}

void GetImpostorVelocity(const ScriptCall& call, Prop& body) {
    call.SetVector(1, body.velocity);
    body.resting = true;
}

void SetImpostorVelocity(const ScriptCall& call, Prop& body) {
    body.velocity = call.Vector(1);
    body.resting = true;
}

int GetImpostorPlace(const ScriptCall& call, Prop& body) {
    const ObjectPlace place = PlaceOfMatrix(body.displayMatrix);
    call.SetVector(1, place.position);
    call.SetVector(2, place.rotation);
    return body.resting ? 1 : 0;
}

void GetImpostorText(const ScriptCall& call, Prop& body) {
    std::string text;
    const auto add = [&](std::string_view label, std::initializer_list<float> numbers) {
        text += label;
        for (const float number : numbers) {
            text += ' ' + FormatFixed(number, 3);
        }
    };
    const auto &p = body.position, &v = body.velocity, &w = body.angularVelocity;
    add("pos:", {p.x, p.y, p.z});
    add(" v:", {v.x, v.y, v.z});
    add(" w:", {w.x, w.y, w.z});
    text += " / " + std::to_string(body.restCountdown);
    add(" / m:", {body.mass});
    call.SetText(1, text + " -> " + (body.resting ? "STATIC" : "MOVING"));
}

// ---- Added objects that show another one

int32_t MakeInstance(ScriptCall& call) {
    constexpr int16_t whiteTexture = 1023;
    SceneRecord& scene = CurrentScene(call);
    if (!CheckAddedObject(call, 0, scene)) {
        return 0;
    }
    if (AddedObjectCount(scene) >= maximumSceneObjects) {
        return call.Fail(noSuchAddedObject, 0);
    }
    // The instance of an instance shows the same object.
    const int ofInstance = SourceOfInstance(scene, call.Int(0));
    const int source = ofInstance >= 0 ? ofInstance : call.Int(0);
    auto box = std::make_unique<Object3D>();
    CreateBoxMesh(*box, 1, 1, 1);
    SetAllFaceTextures(*box, whiteTexture);
    box->name = "TAG";
    box->sceneId = scene.currentGroup;
    box->impostorIndex = source;
    // Tags are read again when others change, and follow the source to its new number.
    box->objectText = "IMPOSTOR " + std::to_string(source);
    PutObject(*box, {call.Vector(1), call.Vector(2)});
    const int instance = AddAddedObject(scene, std::move(box));
    scene.addedStates[instance].createdInRun = true;
    scene.addedStates[instance].scriptTag = 0;
    scene.addedAnimated[instance] = 0;
    const SceneLightsScope lights(*call.session, scene);
    UpdateAddedObjectsFrom(scene, instance);
    return instance;
}

int32_t GetSource(ScriptCall& call) {
    const Object3D* object = FindAddedObject(call, 0);
    return object != nullptr ? object->impostorIndex : 0;
}

int32_t GetShown(ScriptCall& call) {
    const Object3D* object = FindAddedObject(call, 0);
    if (object == nullptr) {
        return 0;
    }
    return object->impostorIndex >= 0 ? object->impostorIndex : call.Int(0);
}

constexpr ScriptHandler handlers[] = {
    {"addProp", AddToObject},
    {"delProp", TakeFromObject},
    {"activateLODforPhysic", SetLod},
    {"propDynamic", OfBody<AddedBodyAt, MakeDynamic>},
    {"propDynamicWait", OfBody<AddedBodyAt, MakeDynamicWaiting>},
    {"propDynamicNoGravity", OfBody<AddedBodyAt, MakeFloating>},
    {"propDynamicPush", OfBody<AddedBodyAt, PushFromBehind>},
    {"propSetForce", OfBody<AddedBodyAt, SetForce>},
    {"setPropForce", OfBody<AddedBodyAt, SetForceAtPoint>},
    {"propStatique", OfBody<AddedBodyAt, MakeStatic>},
    {"propFluid", OfBody<AddedBodyAt, MakeFluid>},
    {"propColliding", OfBody<AddedBodyAt, SetColliding>},
    {"setAddedLinkCollision", OfBody<AddedBodyAt, SetGroupCollision>},
    {"testStaticProp", OfBody<AddedBodyAt, IsStatic>},
    {"propSetMass", OfBody<AddedBodyAt, SetMass>},
    {"propSetRestitution", OfBody<AddedBodyAt, SetRestitution>},
    {"propGetMass", OfBody<AddedBodyAt, GetMass>},
    {"getPropPosition", OfBody<AddedBodyAt, GetVector<&Prop::position>>},
    {"setPropPosition", OfBody<AddedBodyAt, SetPosition>},
    {"getPropVitesse", OfBody<AddedBodyAt, GetVector<&Prop::velocity>>},
    {"setPropVitesse", OfBody<AddedBodyAt, SetVelocity>},
    {"getPropAngularVelocity", OfBody<AddedBodyAt, GetVector<&Prop::angularVelocity>>},
    {"setPropAngularVelocity", OfBody<AddedBodyAt, SetVector<&Prop::angularVelocity>>},
    {"getPropForce", OfBody<AddedBodyAt, GetVector<&Prop::force>>},
    {"getPropVitesseNorm", GetSpeed},
    {"getPropMatrix", OfBody<AddedBodyAt, GetMatrix<GetPropMatrix>>},
    {"getPropMatrixOrientation", OfBody<AddedBodyAt, GetMatrix<GetPropOrientationMatrix>>},
    {"getPropOrientation", OfBody<AddedBodyAt, GetOrientation>},
    {"setPropOrientation", OfBody<AddedBodyAt, SetOrientation>},
    {"drawAddedPropMatrix", DrawWithMatrix},
    {"drawTreePropMatrix", DrawWithMatrix},
    {"drawWorldPropMatrix", DrawWithMatrix},

    {"addPropClone", AddToClone},
    {"delPropClone", TakeFromClone},
    {"cloneDynamic", OfBody<CloneBodyAt, MakeDynamic>},
    {"cloneDynamicNoGravity", OfBody<CloneBodyAt, MakeFloating>},
    {"cloneDynamicPush", OfBody<CloneBodyAt, PushFromBehind>},
    {"cloneSetForce", OfBody<CloneBodyAt, SetForce>},
    {"cloneStatique", OfBody<CloneBodyAt, MakeStatic>},
    {"cloneSetMass", OfBody<CloneBodyAt, SetMass>},
    {"cloneSetRestitution", OfBody<CloneBodyAt, SetRestitution>},
    {"cloneGetMass", OfBody<CloneBodyAt, GetMass>},
    {"testStaticClone", OfBody<CloneBodyAt, IsStatic>},

    {"addPropImpostor", AddImpostor},
    {"delPropImpostor", TakeImpostor},
    {"impostorsClean", RemoveAllImpostors},
    {"impostorDynamic", OfBody<ImpostorBodyAt, DropImpostor>},
    {"impostorDynamicNoGravity", OfBody<ImpostorBodyAt, Awake>},
    {"impostorStatique", OfBody<ImpostorBodyAt, MakeStatic>},
    {"impostorGetVelocity", OfBody<ImpostorBodyAt, GetImpostorVelocity>},
    {"impostorSetVelocity", OfBody<ImpostorBodyAt, SetImpostorVelocity>},
    {"impostorGet", OfBody<ImpostorBodyAt, GetImpostorPlace>},
    {"impostorGetInfos", OfBody<ImpostorBodyAt, GetImpostorText>},

    {"impostorAdded", MakeInstance, Gate::Device},
    {"isAddedImpostor", GetSource},
    {"addedImpostor", GetShown},
};

} // namespace

void BindPhysicsBodyFunctions(Session& session) {
    BindHandlers(session, handlers);
}
