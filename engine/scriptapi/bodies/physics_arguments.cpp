#include "engine/scriptapi/bodies/physics_arguments.h"

#include "engine/scene/scene_record.h"

namespace {

Prop* Ready(const ScriptCall& call, Prop* body) {
    if (body != nullptr) {
        WaitPhysicsSteps(PhysicsOf(call));
    }
    return body;
}

} // namespace

std::shared_ptr<PhysicsEnvironment> EnvironmentAt(const ScriptCall& call, int argument) {
    std::shared_ptr<PhysicsEnvironment> environment =
        FindEnvironment(PhysicsOf(call), call.Int(argument));
    if (environment != nullptr) {
        WaitPhysicsStep(environment->world);
    }
    return environment;
}

std::shared_ptr<PhysicsEnvironment> FindEnvironment(const ScriptCall& call, int argument) {
    std::shared_ptr<PhysicsEnvironment> environment = EnvironmentAt(call, argument);
    if (environment == nullptr) {
        call.Fail(notInitialized);
    }
    return environment;
}

Prop* AddedBodyAt(const ScriptCall& call, int argument) {
    SceneRecord& scene = CurrentScene(call);
    return Ready(call, AddedObjectAt(call, argument) != nullptr
                           ? scene.addedStates[call.Int(argument)].impostor.get()
                           : nullptr);
}

Prop* CloneBodyAt(const ScriptCall& call, int argument) {
    const Clone* clone = CloneAt(call, argument);
    return Ready(call, clone != nullptr ? clone->prop.get() : nullptr);
}

BodyRules BodyRulesOf(const ScriptCall& call) {
    const PhysicsSettings& settings = RunShare<PhysicsSettings>(call);
    const PropDefaults& defaults = ThreadShare<PropDefaults>(call);
    return {.mulMass = settings.mulMass,
            .kMass = settings.kMass,
            .restitution = defaults.defaultPropResponse,
            .friction = defaults.defaultPropFriction,
            .cellsDegree = settings.spherePartitionDegree,
            .lodForPhysics = settings.lodForPhysics};
}
