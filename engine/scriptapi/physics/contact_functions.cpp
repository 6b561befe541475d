// Which bodies touch what, in the last step and now.

#include <optional>

#include "engine/game/thread_shares.h"
#include "engine/physics/contact_response.h"
#include "engine/physics/pair_contacts.h"
#include "engine/physics/props.h"
#include "engine/physics/static_meshes.h"
#include "engine/physics/world_props.h"
#include "engine/scriptapi/bodies/physics_arguments.h"

namespace {

using BodyFinder = Prop* (*)(const ScriptCall&, int argument);

enum class Touched { Other, Bodies, Ground, Anything };

bool IsWithBody(const PhysicsContact& contact) {
    return contact.kind == PhysicsContact::Kind::Prop;
}

bool IsOfKind(const PhysicsContact& contact, Touched touched) {
    return touched == Touched::Anything || IsWithBody(contact) == (touched != Touched::Ground);
}

// ---- Contacts of one or two bodies in the last step

struct ContactQuestion {
    std::shared_ptr<PhysicsEnvironment> environment;
    int body = -1, other = -1; // their numbers in the environment

    bool Matches(const PhysicsContact& contact, Touched touched) const {
        if (!IsOfKind(contact, touched)) {
            return false;
        }
        if (touched == Touched::Ground) {
            return contact.prop == body;
        }
        const bool isEither = contact.prop == body || contact.other == body;
        return touched == Touched::Bodies
                   ? isEither
                   : isEither && (contact.prop == other || contact.other == other) && body != other;
    }
};

// Nothing: reported.
template <BodyFinder find, Touched touched>
std::optional<ContactQuestion> Ask(const ScriptCall& call) {
    const auto environment = EnvironmentAt(call, 0);
    const Prop* body = find(call, 1);
    const Prop* other = touched == Touched::Other ? find(call, 2) : body;
    if (environment == nullptr || body == nullptr || other == nullptr) {
        call.Fail(notInitialized);
        return std::nullopt;
    }
    return ContactQuestion{environment, FindPropIndexInWorld(environment->world, *body),
                           FindPropIndexInWorld(environment->world, *other)};
}

template <BodyFinder find, Touched touched>
int32_t Touches(ScriptCall& call) {
    const auto question = Ask<find, touched>(call);
    if (!question) {
        return -1;
    }
    return std::ranges::any_of(
               question->environment->world.contacts,
               [&](const PhysicsContact& contact) { return question->Matches(contact, touched); })
               ? 1
               : 0;
}

// Without a contact the vector stays as it is.
template <BodyFinder find, Touched touched>
int32_t GetMeanPoint(ScriptCall& call) {
    const auto question = Ask<find, touched>(call);
    if (!question) {
        return -1;
    }
    Vec3 sum;
    int count = 0;
    for (const PhysicsContact& contact : question->environment->world.contacts) {
        if (question->Matches(contact, touched)) {
            sum += contact.point;
            count++;
        }
    }
    if (count > 0) {
        call.SetVector(touched == Touched::Other ? 3 : 2, sum * (1.0f / count));
    }
    return 0;
}

// ---- Hard contacts

bool IsHard(const ScriptCall& call, const PhysicsContact& contact) {
    constexpr float speedOfLimit = 3.2f;
    return contact.normalSpeed < -RunShare<PhysicsSettings>(call).collisionLimit * speedOfLimit;
}

template <Touched touched>
int32_t HasHardContact(ScriptCall& call) {
    const auto environment = FindEnvironment(call, 0);
    if (environment == nullptr) {
        return -1;
    }
    return std::ranges::any_of(environment->world.contacts,
                               [&](const PhysicsContact& contact) {
                                   return IsOfKind(contact, touched) && IsHard(call, contact);
                               })
               ? 1
               : 0;
}

// The mean speed of an added object's hard contacts.
template <Touched touched>
float GetHardness(ScriptCall& call) {
    constexpr float none = -666;
    const auto environment = FindEnvironment(call, 0);
    if (environment == nullptr) {
        return -1;
    }
    const Prop* body = AddedBodyAt(call, 1);
    const int number = body != nullptr ? FindPropIndexInWorld(environment->world, *body) : -1;
    float sum = 0;
    Vec3 points;
    int count = 0;
    for (const PhysicsContact& contact : environment->world.contacts) {
        const bool isOfBody =
            contact.prop == number || (IsWithBody(contact) && contact.other == number);
        if (number >= 0 && isOfBody && IsOfKind(contact, touched) && IsHard(call, contact)) {
            sum += std::abs(contact.normalSpeed);
            points += contact.point;
            count++;
        }
    }
    if (count == 0) {
        return none;
    }
    ThreadShare<LastImpact>(call).lastImpactPoint = points * (1.0f / static_cast<float>(count));
    return sum / static_cast<float>(count);
}

// ---- As the bodies are now

bool TouchesBody(const PhysicsWorld& world, int a, int b) {
    CollisionWorker worker;
    RefreshPropWorldState(*world.props[a]);
    RefreshPropWorldState(*world.props[b]);
    worker.envelope = ContactMargin(std::min(world.props[a]->radius, world.props[b]->radius));
    return DispatchCollisionPair(world, a, b, CollisionMode::Test, worker);
}

bool TouchesAnyBody(PhysicsWorld& world, int body) {
    for (int other = 0; other < std::ssize(world.props); other++) {
        if (other != body && TouchesBody(world, body, other)) {
            return true;
        }
    }
    return false;
}

bool TouchesGround(PhysicsWorld& world, int body) {
    CollisionWorker worker;
    RefreshPropWorldState(*world.props[body]);
    worker.envelope = ContactMargin(world.props[body]->radius);
    return std::ranges::any_of(world.staticMeshes, [&](const StaticMeshCollider& mesh) {
        return CollidePropWithStaticMesh(world, body, mesh, CollisionMode::Test, worker);
    });
}

template <bool (*test)(PhysicsWorld&, int body)>
int32_t TouchesNow(ScriptCall& call) {
    const auto environment = EnvironmentAt(call, 0);
    const Prop* body = AddedBodyAt(call, 1);
    if (environment == nullptr || body == nullptr) {
        return call.Fail(notInitialized);
    }
    const int number = FindPropIndexInWorld(environment->world, *body);
    return number >= 0 && test(environment->world, number) ? 1 : 0;
}

int32_t TouchesOtherNow(ScriptCall& call) {
    const auto environment = EnvironmentAt(call, 0);
    const Prop *body = AddedBodyAt(call, 1), *other = AddedBodyAt(call, 2);
    if (environment == nullptr || body == nullptr || other == nullptr) {
        return call.Fail(notInitialized);
    }
    const int a = FindPropIndexInWorld(environment->world, *body);
    const int b = FindPropIndexInWorld(environment->world, *other);
    return a >= 0 && b >= 0 && a != b && TouchesBody(environment->world, a, b) ? 1 : 0;
}

// What touches the body gets a push down, and moves.
int32_t WakeTouching(ScriptCall& call) {
    constexpr float weight = 9.81f;
    const auto question = Ask<AddedBodyAt, Touched::Bodies>(call);
    if (!question) {
        return -1;
    }
    PhysicsWorld& world = question->environment->world;
    for (const PhysicsContact& contact : world.contacts) {
        if (!question->Matches(contact, Touched::Bodies)) {
            continue;
        }
        Prop& other = *world.props[contact.prop == question->body ? contact.other : contact.prop];
        other.force = {0, other.mass * weight, 0};
        other.forcePoint = other.position;
        other.velocity = other.angularVelocity = {};
        other.resting = false;
        other.restCountdown = RunShare<PhysicsSettings>(call).staticIterations;
    }
    return 1;
}

constexpr ScriptHandler handlers[] = {
    {"testCollisionPropProp", Touches<AddedBodyAt, Touched::Other>},
    {"testCollisionPropObjs", Touches<AddedBodyAt, Touched::Bodies>},
    {"testCollisionPropEnv", Touches<AddedBodyAt, Touched::Ground>},
    {"testCollisionCloneClone", Touches<CloneBodyAt, Touched::Other>},
    {"testCollisionCloneObjs", Touches<CloneBodyAt, Touched::Bodies>},
    {"testCollisionCloneEnv", Touches<CloneBodyAt, Touched::Ground>},
    {"getCollisionPropProp", GetMeanPoint<AddedBodyAt, Touched::Other>},
    {"getCollisionPropObjs", GetMeanPoint<AddedBodyAt, Touched::Bodies>},
    {"getCollisionPropEnv", GetMeanPoint<AddedBodyAt, Touched::Ground>},
    {"getCollisionCloneClone", GetMeanPoint<CloneBodyAt, Touched::Other>},
    {"getCollisionCloneObjs", GetMeanPoint<CloneBodyAt, Touched::Bodies>},
    {"getCollisionCloneEnv", GetMeanPoint<CloneBodyAt, Touched::Ground>},

    {"testCollisionObjs", HasHardContact<Touched::Bodies>},
    {"testCollisionEnv", HasHardContact<Touched::Ground>},
    {"testCollisionWo", GetHardness<Touched::Anything>},
    {"testCollisionObjsWo", GetHardness<Touched::Bodies>},
    {"testCollisionEnvWo", GetHardness<Touched::Ground>},

    {"isPropCollidingEnv", TouchesNow<TouchesGround>},
    {"isPropCollidingObjs", TouchesNow<TouchesAnyBody>},
    {"isPropCollidingProp", TouchesOtherNow},
    {"propDynamicCollidingObjs", WakeTouching},
};

} // namespace

void BindPhysicsContactFunctions(Session& session) {
    BindHandlers(session, handlers);
}
