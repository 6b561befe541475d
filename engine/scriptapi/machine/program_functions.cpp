// A script's own functions and variables: calling them by name, numbering them, resetting them.

#include "engine/game/game_device.h"
#include "engine/scene/secondary_scene.h"
#include "engine/scriptapi/arguments/scene_arguments.h"
#include "engine/scriptapi/arguments/variable_arguments.h"
#include "engine/session/game_run.h"

namespace {

// ---- Calls

int32_t ExecuteFunction(ScriptCall& call) {
    const ScriptFunction* function = NamedFunction(call, 0);
    return function != nullptr ? RunWithArguments(call, *function, 1) : 0;
}

// Null: the caller belongs to none.
const SecondaryScene* SecondaryOfCaller(const ScriptCall& call) {
    const SecondaryScene* found = nullptr;
    for (const auto& secondary : call.session->scenes->secondaryScenes) {
        if (secondary != nullptr && secondary->program.get() == &call.Program()) {
            found = secondary.get();
        }
    }
    return found;
}

void ChooseScene(Session& session, SceneRecord& scene) {
    session.scenes->currentScene = &scene;
    UseSceneTables(session, scene);
}

int32_t ExecuteMainClassFunction(ScriptCall& call) {
    Session& session = *call.session;
    const ScriptProgram* main = session.game->scripts.programs[0].get();
    if (main == nullptr || SecondaryOfCaller(call) == nullptr) {
        return call.Fail("Calling main function already in main thread.");
    }
    const ScriptFunction* function = FunctionAt(*main, FindScriptFunction(*main, call.Text(0)));
    if (function == nullptr) {
        return 0;
    }
    ChooseScene(session, *session.scenes->mainScene);
    const int32_t result = RunWithArguments(call, *function, 1);
    // The function may have freed the caller's scene.
    if (const SecondaryScene* secondary = SecondaryOfCaller(call)) {
        ChooseScene(session, *secondary->scene);
    }
    return result;
}

// ---- Numbers. Each is -1 for a name that doesn't exist.

int32_t GetFunctionIndex(ScriptCall& call) {
    return FindScriptFunction(call.Program(), call.Text(0));
}

int32_t GetFunctionPtr(ScriptCall& call) {
    const int index = GetFunctionIndex(call);
    return index >= 0 ? firstFunctionPointer + index : -1;
}

int32_t GetLocalIndex(ScriptCall& call) {
    return FindLocalVariableIndex(call.Caller(), call.Text(0));
}

int32_t GetGlobalIndex(ScriptCall& call) {
    return FindGlobalVariableIndex(call.Program(), call.Text(0));
}

int32_t GetPtr(ScriptCall& call) {
    const int local = GetLocalIndex(call), global = GetGlobalIndex(call);
    return local >= 0 ? local : global >= 0 ? firstGlobalNumber + global : -1;
}

// ---- Resets

template <void (*reset)(ScriptProgram&)>
int32_t Reset(ScriptCall& call) {
    reset(call.Program());
    return 0;
}

int32_t CleanVariable(ScriptCall& call) {
    ResetGlobalVariableByName(call.Program(), call.Text(0));
    return 0;
}

int32_t ResetProgram(ScriptCall& call) {
    ResetScriptGlobals(call.Program());
    ResetProgramVariables(call.Program());
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"executeFunction", ExecuteFunction, Gate::Free},
    {"executeMainClassFunction", ExecuteMainClassFunction, Gate::Device},

    {"getFunctionIndex", GetFunctionIndex, Gate::Free},
    {"getFunctionPtr", GetFunctionPtr, Gate::Free},
    {"getVariableIndex", GetLocalIndex, Gate::Free},
    {"getVariableGlobaleIndex", GetGlobalIndex, Gate::Free},
    {"getPtr", GetPtr, Gate::Free},

    {"cleanAllFuncs", Reset<ResetProgramVariables>},
    {"cleanMainFuncs", Reset<ResetEntryFunctionVariables>},
    {"cleanVariable", CleanVariable},
    {"ResetProgram", ResetProgram},
};

} // namespace

void BindMachineProgramFunctions(Session& session) {
    BindHandlers(session, handlers);
}
