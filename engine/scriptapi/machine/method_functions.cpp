// Script functions that the engine calls: for objects and clones, and around the scene's drawing.

#include "engine/game/object_methods.h"
#include "engine/game/thread_shares.h"
#include "engine/scene/scene_record.h"
#include "engine/scriptapi/arguments/scene_arguments.h"
#include "engine/scriptapi/arguments/variable_arguments.h"

namespace {

MethodSwitches& SwitchesOf(const ScriptCall& call) {
    return SceneRunShare<MethodSwitches>(CurrentScene(call));
}

// The object may come later.
template <auto states, auto methodsAhead>
int32_t RegisterObjectMethod(ScriptCall& call) {
    SceneRecord& scene = CurrentScene(call);
    const int number = call.Int(0);
    auto& ahead = SceneRunShare<MethodsAhead>(scene).*methodsAhead;
    if (auto* state = ElementAt(call, 0, scene.*states)) {
        if (const auto former = ahead.extract(number)) {
            state->method = former.mapped();
        }
        RegisterFunction(call, 1, state->method);
    } else if (number >= 0 && number < maximumSceneObjects) {
        RegisterFunction(call, 1, ahead[number]);
    }
    return 0;
}

int32_t RegisterCloneMethod(ScriptCall& call) {
    Clone* clone = FindClone(call, 0);
    if (clone == nullptr) {
        return -1;
    }
    RegisterFunction(call, 1, clone->method);
    return 0;
}

template <int MethodSwitches::*objects, int MethodSwitches::*clones>
int32_t ToggleObjectMethods(ScriptCall& call) {
    SwitchesOf(call).*objects = call.Int(0);
    SwitchesOf(call).*clones = call.Int(1);
    return 0;
}

int32_t ToggleCloneMethods(ScriptCall& call) {
    SwitchesOf(call).clones = call.Int(0);
    return 0;
}

int32_t ResetMethods(ScriptCall& call) {
    ResetRegisteredMethods(CurrentScene(call));
    return 0;
}

int32_t ObjectTypeMethod(ScriptCall& call) {
    return static_cast<int32_t>(ThreadShare<RunningMethod>(call).type);
}

template <ScriptCallback DrawCallbacks::*callback>
int32_t SetDrawFunction(ScriptCall& call) {
    RunShare<DrawCallbacks>(call).*callback = NamedFunction(call, 0);
    return 0;
}

int32_t SetReflectionInteriorFunction(ScriptCall& call) {
    CurrentScene(call).drawReflectionInteriorFunction = NamedFunction(call, 0);
    return 0;
}

int32_t ResetDrawFunctions(ScriptCall& call) {
    DrawCallbacks& callbacks = RunShare<DrawCallbacks>(call);
    callbacks = {.singleEyeFunction = callbacks.singleEyeFunction};
    CurrentScene(call).drawReflectionInteriorFunction = nullptr;
    return 0;
}

using Switches = MethodSwitches;

constexpr ScriptHandler handlers[] = {
    {"registerMethod", RegisterObjectMethod<&SceneRecord::addedStates, &MethodsAhead::added>},
    {"registerWorldMethod", RegisterObjectMethod<&SceneRecord::worldStates, &MethodsAhead::world>},
    {"registerCloneMethod", RegisterCloneMethod},
    {"toggleMethods", ToggleObjectMethods<&Switches::added, &Switches::clonesOfAdded>},
    {"toggleWorldMethods", ToggleObjectMethods<&Switches::world, &Switches::clonesOfWorld>},
    {"toggleCloneMethods", ToggleCloneMethods},
    {"resetMethods", ResetMethods},
    {"objectTypeMethod", ObjectTypeMethod},

    {"setPreRenderFunction", SetDrawFunction<&DrawCallbacks::preRenderFunction>},
    {"setPostRenderFunction", SetDrawFunction<&DrawCallbacks::postRenderFunction>},
    {"setFuncDrawReflectionInterior", SetReflectionInteriorFunction},
    {"resetDrawFunctions", ResetDrawFunctions},
};

} // namespace

void BindMachineMethodFunctions(Session& session) {
    BindHandlers(session, handlers);
}
