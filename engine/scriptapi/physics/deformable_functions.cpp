// Figures whose bones are carried by bodies.

#include "engine/game/secondary_scenes.h"
#include "engine/scene/scene_buffers.h"
#include "engine/scriptapi/arguments/bone_arguments.h"
#include "engine/scriptapi/bodies/physics_arguments.h"
#include "engine/scriptapi/physics/deformable_settings.h"

namespace {

// ---- Making and deleting

int32_t ShowMade(const ScriptCall& call, const MadeDeformable& made, int32_t refused) {
    if (made.refusal == DeformableRefusal::TableFull) {
        return call.Fail(noSuchAddedObject);
    }
    if (made.refusal == DeformableRefusal::Refused) {
        return refused;
    }
    SceneRecord& scene = CurrentScene(call);
    const SceneLightsScope lights(*call.session, scene);
    for (int part = made.firstPart; part < made.endPart; part++) {
        CreateAddedVertexBufferDefault(scene, part);
    }
    UpdateAddedObjectsFrom(scene, made.firstPart);
    return made.number;
}

const DeformableRules& RulesFor(const ScriptCall& call, bool fixedUp, float stiffness) {
    DeformableRules& rules = ThreadShare<DeformableSettings>(call).rules;
    rules.fixedUp = fixedUp;
    rules.springStiffness = stiffness;
    return rules;
}

constexpr float joints = -1;

template <bool fixedUp, bool hasSprings>
int32_t MakeOfWorldObject(ScriptCall& call) {
    if (FindSkeleton(call, 1) == nullptr) {
        return -1;
    }
    if (FindEnvironment(call, 0) == nullptr) {
        return -1;
    }
    const float stiffness = hasSprings ? call.Float(2) : joints;
    return ShowMade(
        call,
        MakeDeformableFromWorldObject(CurrentScene(call), PhysicsOf(call), call.Int(0), call.Int(1),
                                      RulesFor(call, fixedUp, stiffness), BodyRulesOf(call)),
        0);
}

template <bool fixedUp, bool hasSprings>
int32_t MakeOfClone(ScriptCall& call) {
    if (!CheckIndex(call, 0, maximumClones)) {
        return -1;
    }
    Clone* clone = CloneAt(call, 0);
    if (clone == nullptr || FindSkeleton(call, 1) == nullptr ||
        FindEnvironment(call, 2) == nullptr) {
        return -1;
    }
    const float stiffness = hasSprings ? call.Float(3) : joints;
    return ShowMade(
        call,
        MakeDeformableFromClone(CurrentScene(call), PhysicsOf(call), call.Int(2), call.Int(1),
                                *clone, RulesFor(call, fixedUp, stiffness), BodyRulesOf(call)),
        -1);
}

// Null: there is none with this number.
Deformable* DeformableAt(const ScriptCall& call, int number) {
    ScenePhysics& physics = PhysicsOf(call);
    WaitPhysicsSteps(physics);
    return number >= 0 && number < std::ssize(physics.deformables) ? &physics.deformables[number]
                                                                   : nullptr;
}

int32_t Delete(ScriptCall& call) {
    if (DeformableAt(call, call.Int(0)) == nullptr) {
        return 0;
    }
    return DeleteDeformable(CurrentScene(call), PhysicsOf(call), call.Int(0))
               ? 0
               : call.Fail(notInitialized);
}

// ---- Which deformable a function means: by its own number, or by its clone's

using DeformableFinder = Deformable* (*)(const ScriptCall&);

Deformable* Numbered(const ScriptCall& call) {
    return DeformableAt(call, call.Int(0));
}

Deformable* OfClone(const ScriptCall& call) {
    const Clone* clone = CloneAt(call, 0);
    return clone != nullptr ? DeformableAt(call, clone->deformable) : nullptr;
}

Deformable* OfCheckedClone(const ScriptCall& call) {
    const Clone* clone = FindCloneOrFree(call, 0);
    return clone != nullptr ? DeformableAt(call, clone->deformable) : nullptr;
}

template <typename Visit>
void ForEachPart(const ScriptCall& call, const Deformable& deformable, Visit visit) {
    SceneRecord& scene = CurrentScene(call);
    for (int bone = 0; bone < std::ssize(deformable.parts); bone++) {
        const int part = PartOf(scene, deformable, bone);
        if (part >= 0) {
            visit(part, scene.addedProps[part]);
        }
    }
}

// ---- Pushing

enum class PushPoint { EachPart, FirstPart, Clone, Given };

template <DeformableFinder find, PushPoint at>
int32_t Push(ScriptCall& call) {
    const Deformable* deformable = find(call);
    if (deformable == nullptr) {
        return 0;
    }
    const SceneRecord& scene = CurrentScene(call);
    const int first = PartOf(scene, *deformable, 0);
    const Prop* firstBody = first >= 0 ? scene.addedProps[first] : nullptr;
    const int waits = RunShare<PhysicsSettings>(call).staticIterations;
    Vec3 point;
    if (at == PushPoint::FirstPart && firstBody != nullptr) {
        point = firstBody->position;
    } else if (at == PushPoint::Clone) {
        point = scene.clones[call.Int(0)].position;
    } else if (at == PushPoint::Given) {
        point = call.Vector(4);
    }
    ForEachPart(call, *deformable, [&](int, Prop* body) {
        if (body != nullptr) {
            body->force = VectorFrom(call, 1) * body->mass;
            body->forcePoint = at == PushPoint::EachPart ? body->position : point;
            body->resting = false;
            body->restCountdown = waits;
        }
    });
    return 0;
}

// ---- Questions

int32_t RestsBelow(const ScriptCall& call, float factor) {
    const Deformable* deformable = Numbered(call);
    if (deformable == nullptr) {
        return 0;
    }
    const float limit = 0.25f * factor;
    bool rests = true;
    ForEachPart(call, *deformable, [&](int, const Prop* body) {
        rests =
            rests &&
            (body == nullptr || body->resting ||
             (Vec3Length(body->velocity) <= limit && Vec3Length(body->angularVelocity) <= limit));
    });
    return rests ? 1 : 0;
}

int32_t IsStatic(ScriptCall& call) {
    return RestsBelow(call, 1);
}

int32_t IsNearlyStatic(ScriptCall& call) {
    return RestsBelow(call, call.Float(1));
}

int32_t Count(ScriptCall& call) {
    return static_cast<int32_t>(PhysicsOf(call).deformables.size());
}

int32_t GetFirstPart(ScriptCall& call) {
    const Deformable* deformable = Numbered(call);
    return deformable != nullptr ? PartOf(CurrentScene(call), *deformable, 0) : -1;
}

int32_t CountParts(ScriptCall& call) {
    const Deformable* deformable = Numbered(call);
    return deformable != nullptr ? static_cast<int32_t>(deformable->parts.size()) : -1;
}

int32_t GetPartOfClone(ScriptCall& call) {
    const Deformable* deformable = OfCheckedClone(call);
    return deformable != nullptr ? PartOf(CurrentScene(call), *deformable, call.Int(1)) : -1;
}

// ---- Drawing

template <DeformableFinder find>
int32_t ShowParts(ScriptCall& call) {
    if (const Deformable* deformable = find(call)) {
        ForEachPart(call, *deformable, [&](int part, const Prop*) {
            CurrentScene(call).addedStates[part].visible = call.Int(1) != 0;
        });
    }
    return 0;
}

int32_t FollowBodies(ScriptCall& call) {
    if (FindSkeleton(call, 0) != nullptr) {
        UpdateDeformableAdded(CurrentScene(call), PhysicsOf(call), call.Int(0));
    }
    return 0;
}

int32_t FollowBodiesOfClone(ScriptCall& call) {
    if (Clone* clone = CloneAt(call, 0)) {
        SetCloneBoneMatrices(CurrentScene(call), PhysicsOf(call), *clone);
    }
    return 0;
}

// ---- Settings

int32_t SetCollisions(ScriptCall& call) {
    ThreadShare<DeformableSettings>(call).rules.collisions = call.Int(0) == 1;
    return 0;
}

int32_t SetFriction(ScriptCall& call) {
    DeformableRules& rules = ThreadShare<DeformableSettings>(call).rules;
    rules.normalFriction = call.Float(0) >= 0 ? call.Float(0) : rules.normalFriction;
    rules.fixedFriction = call.Float(1) >= 0 ? call.Float(1) : rules.fixedFriction;
    return 0;
}

int32_t SetShape(ScriptCall& call) {
    ThreadShare<DeformableSettings>(call).rules.propShape = call.Int(0);
    return 0;
}

int32_t SetLinks(ScriptCall& call) {
    DeformableRules& rules = ThreadShare<DeformableSettings>(call).rules;
    rules.realLinks = call.Int(0) != 0;
    rules.relax = call.Int(1) != 0;
    return 0;
}

int32_t SetSize(ScriptCall& call) {
    ThreadShare<DeformableSettings>(call).rules.size = call.Float(0);
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"setWOtoDeformable", MakeOfWorldObject<false, false>, Gate::Device},
    {"setWOtoDeformableFixedUp", MakeOfWorldObject<true, false>, Gate::Device},
    {"setWOtoDeformableSpring", MakeOfWorldObject<false, true>, Gate::Device},
    {"setWOtoDeformableSpringFixedUp", MakeOfWorldObject<true, true>, Gate::Device},
    {"setCloneDeformable", MakeOfClone<false, false>, Gate::Device},
    {"setCloneDeformableSmooth", MakeOfClone<false, false>, Gate::Device},
    {"setCloneDeformableFixedUp", MakeOfClone<true, false>, Gate::Device},
    {"setCloneDeformableSpring", MakeOfClone<false, true>, Gate::Device},
    {"setCloneDeformableSpringFixedUp", MakeOfClone<true, true>, Gate::Device},
    {"deleteDeformable", Delete, Gate::Device},

    {"setDeformableForce", Push<Numbered, PushPoint::EachPart>},
    {"setCloneDeformableForce", Push<OfClone, PushPoint::EachPart>},
    {"setDeformableCouple", Push<Numbered, PushPoint::FirstPart>},
    {"setCloneDeformableCouple", Push<OfClone, PushPoint::Clone>},
    {"setCloneDeformableForceLocal", Push<OfClone, PushPoint::Given>},

    {"isStaticDeformable", IsStatic},
    {"isStaticDeformableParam", IsNearlyStatic},
    {"numberDeformable", Count},
    {"getAddedDeformable", GetFirstPart},
    {"getNbAddedDeformable", CountParts},
    {"getCloneDeformablePivot", GetPartOfClone},

    {"setDrawBonesDeformable", ShowParts<Numbered>},
    {"setDrawCloneBonesDeformable", ShowParts<OfCheckedClone>},
    {"setDeformableMatrices", FollowBodies},
    {"setCloneDeformableMatrix", FollowBodiesOfClone},

    {"setDeformableCollision", SetCollisions},
    {"setDeformableFriction", SetFriction},
    {"setDeformablesProp", SetShape},
    {"setDeformablesParams", SetLinks},
    {"setSizeDeformable", SetSize},
};

} // namespace

void BindPhysicsDeformableFunctions(Session& session) {
    BindHandlers(session, handlers);
}
