#include "engine/game/script_callbacks.h"

#include "engine/game/clone_banks.h"
#include "engine/game/object_methods.h"
#include "engine/game/run_shares.h"
#include "engine/scene/secondary_scene.h"
#include "engine/script/gate.h"
#include "engine/session/game_run.h"
#include "engine/session/session.h"

namespace {

// Null: no script may run now.
ScriptContext* ContextOf(Session& session) {
    ScriptContext* running = RunningScriptContext();
    return running != nullptr && running->session == &session ? running
                                                              : session.game->context.get();
}

template <class... Functions>
void Forget(const ScriptProgram* program, Functions&... functions) {
    for (const ScriptFunction** function : {&functions...}) {
        if (program == nullptr || (*function != nullptr && (*function)->program == program)) {
            *function = nullptr;
        }
    }
}

void ForgetInClones(std::vector<Clone>& clones, const ScriptProgram* program) {
    for (Clone& clone : clones) {
        Forget(program, clone.shaderFunction, clone.shadowShaderFunction, clone.preShader,
               clone.preShaderShadows, clone.generateFunction, clone.method);
    }
}

void ForgetInScene(SceneRecord& scene, const ScriptProgram* program) {
    Forget(program, scene.preShaderExterior, scene.preShaderLighting, scene.preShaderDynamic,
           scene.afterShaderExterior, scene.afterShaderLighting, scene.afterShaderDynamic,
           scene.preShaderAfterTime, scene.preShaderAfterClones,
           scene.drawReflectionInteriorFunction);
    for (WorldObjectState& state : scene.worldStates) {
        Forget(program, state.method);
    }
    for (AddedObjectState& state : scene.addedStates) {
        Forget(program, state.method);
    }
    MethodsAhead& ahead = SceneRunShare<MethodsAhead>(scene);
    for (auto* methods : {&ahead.added, &ahead.world}) {
        for (auto& [number, method] : *methods) {
            Forget(program, method);
        }
    }
    ForgetInClones(scene.clones, program);
}

} // namespace

ScriptCallback::ScriptCallback(const ScriptFunction* function) : function(function) {
    if (function != nullptr && function->program != nullptr) {
        programLife = function->program->life;
    } else if (function != nullptr) {
        // The engine's own functions stay as long as the session.
        static const std::shared_ptr<void> forEver = std::make_shared<char>();
        programLife = forEver;
    }
}

const ScriptFunction* ScriptCallback::Function() const {
    return programLife.expired() ? nullptr : function;
}

float RunCallback(Session& session, const ScriptCallback& callback,
                  std::initializer_list<ScriptArgument> arguments) {
    const ScriptFunction* function = callback.Function();
    if (function == nullptr || HasScriptFailed(session)) {
        return 0;
    }
    ScriptContext& context = *ContextOf(session);
    // The engine's own functions ask for the script that calls them.
    if (function->program == nullptr && context.RunningFunction() == nullptr) {
        return 0;
    }
    return RunScriptFunctionFloat(context, *function, {arguments.begin(), arguments.size()});
}

bool HasScriptFailed(Session& session) {
    const ScriptContext* context = ContextOf(session);
    return context == nullptr || context->failed;
}

void ForgetScriptFunctions(Session& session, const ScriptProgram* program) {
    ForgetInScene(*session.scenes->mainScene, program);
    for (const auto& secondary : session.scenes->secondaryScenes) {
        if (secondary == nullptr || secondary->scene == nullptr) {
            continue;
        }
        // The clones that a duplicate keeps for itself take their turn in the scene's place.
        SceneRecord& scene = *secondary->scene;
        for (int turn = 0; turn < 2; turn++) {
            ForgetInScene(scene, program);
            scene.clones.swap(secondary->savedView.clones);
        }
    }
    for (std::vector<Clone>& bank : SessionShare<CloneBanks>(session).cloneBanks) {
        ForgetInClones(bank, program);
    }
}
