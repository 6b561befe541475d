// Links between bodies.

#include "engine/physics/links.h"
#include "engine/physics/props.h"
#include "engine/runtime/physics/object_links.h"
#include "engine/scene/scene_record.h"
#include "engine/scriptapi/arguments/object_fields.h"
#include "engine/scriptapi/bodies/physics_arguments.h"
#include "engine/scriptapi/physics/deformable_settings.h"

namespace {

constexpr float stiffBend = 0.19634954f; // radians

int32_t LastLink(const PhysicsEnvironment& environment) {
    return static_cast<int32_t>(environment.world.links.size()) - 1;
}

// Where the bodies are now, or where their objects stood without physics.
template <bool byBodies>
Mat4 PlaceToLink(const SceneRecord& scene, int object) {
    Mat4 place;
    return byBodies ? GetPropMatrix(*scene.addedStates[object].impostor, place)
                    : FieldMatrixOf(*scene.addedObjects[object]);
}

template <bool byBodies>
int32_t Join(ScriptCall& call) {
    SceneRecord& scene = CurrentScene(call);
    const int a = call.Int(1), b = call.Int(2);
    if (!CheckAddedObject(call, 1, scene) || !CheckAddedObject(call, 2, scene)) {
        return 0;
    }
    const auto environment = FindEnvironment(call, 0);
    if (environment == nullptr) {
        return -1;
    }
    Prop* bodyA = BodyToLink(scene, *environment, a);
    Prop* bodyB = BodyToLink(scene, *environment, b);
    if (bodyA == nullptr || bodyB == nullptr || bodyA == bodyB) {
        return call.Fail(notInitialized);
    }
    PhysicsLink& link = LinkObjects(PhysicsOf(call), environment, scene.addedStates[b].id, *bodyA,
                                    *bodyB, call.Vector(3), PlaceToLink<byBodies>(scene, a),
                                    PlaceToLink<byBodies>(scene, b));
    if (call.Int(4) == 1) {
        link.chain->links.front()->angleLimit = stiffBend;
    }
    return LastLink(*environment);
}

template <bool byBodies>
int32_t Fix(ScriptCall& call) {
    SceneRecord& scene = CurrentScene(call);
    const int object = call.Int(1);
    if (!CheckAddedObject(call, 1, scene)) {
        return 0;
    }
    const auto environment = FindEnvironment(call, 0);
    Prop* body = environment != nullptr ? BodyToLink(scene, *environment, object) : nullptr;
    if (body == nullptr) {
        return call.Fail(notInitialized);
    }
    FixObject(PhysicsOf(call), environment, scene.addedStates[object].id, *body, call.Vector(2),
              PlaceToLink<byBodies>(scene, object));
    return LastLink(*environment);
}

// A number that isn't there changes nothing.
int32_t DeleteLink(ScriptCall& call) {
    const auto environment = FindEnvironment(call, 0);
    if (environment == nullptr) {
        return -1;
    }
    RemoveLinkChain(environment->world, call.Int(1));
    return 0;
}

int32_t StartMerge(ScriptCall& call) {
    ThreadShare<LinksMerge>(call) = {.linksMergeOpen = true};
    return 0;
}

int32_t EndMerge(ScriptCall& call) {
    LinksMerge& merge = ThreadShare<LinksMerge>(call);
    const auto environment = merge.linksMergeChain.environment.lock();
    if (environment != nullptr) {
        WaitPhysicsStep(environment->world);
    }
    if (LinkChain* chain = FindChain(merge.linksMergeChain)) {
        chain->relaxed = ThreadShare<DeformableSettings>(call).rules.relax;
    }
    merge = {};
    return 0;
}

// ---- Texts

int32_t ReadLinks(const ScriptCall& call, std::string_view text, const LinksTextOptions& options) {
    (void)EnvironmentAt(call, 0); // no step runs meanwhile
    switch (ProcessLinksInScript(CurrentScene(call), PhysicsOf(call), call.Int(0), call.Int(1),
                                 text, ThreadShare<LinksMerge>(call), options)) {
        case LinksTextResult::NoSuchObject:
            return call.Fail(noSuchAddedObject, 0);
        case LinksTextResult::NoBody:
            return call.Fail(notInitialized);
        case LinksTextResult::Done:
            break;
    }
    return 0;
}

template <LinksTextMode mode, bool hasFriction = false>
int32_t ReadObjectText(ScriptCall& call) {
    const Object3D* object = FindAddedObject(call, 1);
    if (object == nullptr) {
        return 0;
    }
    LinksTextOptions options = {.mode = mode};
    if (hasFriction) {
        options.friction = call.Float(2);
    }
    if (mode == LinksTextMode::Spring) {
        options.stiffness = call.Float(2);
    }
    const std::string text = object->objectText;
    return ReadLinks(call, text, options);
}

int32_t ReadGivenText(ScriptCall& call) {
    return FindAddedObject(call, 1) != nullptr
               ? ReadLinks(call, call.Text(3), {.friction = call.Float(2)})
               : 0;
}

constexpr ScriptHandler handlers[] = {
    {"setLinkJoint", Join<false>},
    {"setLinkJointProp", Join<true>},
    {"setLinkFixed", Fix<false>},
    {"setLinkFixedProp", Fix<true>},
    {"deleteLinkJoint", DeleteLink},
    {"startLinksJointsMerge", StartMerge},
    {"endLinksJointsMerge", EndMerge},
    {"setLinksSkelet", Answer<0>}, // all links of one body are solved together anyway
    {"setLinksAdded", ReadObjectText<LinksTextMode::Plain>},
    {"setLinksBallAdded", ReadObjectText<LinksTextMode::Ball>},
    {"setLinksAddedFriction", ReadObjectText<LinksTextMode::Plain, true>},
    {"setLinksSpringAdded", ReadObjectText<LinksTextMode::Spring>},
    {"setLinksAddedString", ReadGivenText},
};

} // namespace

void BindPhysicsLinkFunctions(Session& session) {
    BindHandlers(session, handlers);
}
