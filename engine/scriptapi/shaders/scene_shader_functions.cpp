// How scripts take part in the drawing of a whole scene: functions around its passes, effects in
// the place of built-in ones, and the shading method.

#include "engine/render/render_device.h"
#include "engine/scene/drawing/shading_switch.h"
#include "engine/scene/lightmap_textures.h"
#include "engine/scene/secondary_scene.h"
#include "engine/scriptapi/arguments/scene_arguments.h"
#include "engine/scriptapi/arguments/variable_arguments.h"

namespace {

// ---- Functions around the passes

using Hook = const ScriptFunction* SceneShading::*;
using S = SceneShading;

// An unknown name changes nothing.
template <Hook hook>
int32_t SetHook(ScriptCall& call) {
    if (const ScriptFunction* function = NamedFunction(call, 0)) {
        CurrentScene(call).*hook = function;
    }
    return 0;
}

template <Hook... hooks>
int32_t ClearHooks(ScriptCall& call) {
    SceneRecord& scene = CurrentScene(call);
    ((scene.*hooks = nullptr), ...);
    return 0;
}

template <int S::PreShaderInfo::*field>
int32_t GetInfo(ScriptCall& call) {
    return CurrentScene(call).preShaderInfo.*field;
}

// ---- Built-in effects

EffectSetOptions EffectOptionsOf(const SceneRecord& scene) {
    return {.shadingMethod = scene.shadersMethod[0], .bumpStage = scene.bumpFromTexture != 0};
}

int32_t ReplaceBuiltIn(ScriptCall& call) {
    const ScriptShader* shader = FindShader(call, 1);
    if (shader == nullptr) {
        return -1;
    }
    SceneRecord& scene = CurrentScene(call);
    if (!ReplaceSceneEffect(scene.effectSet, call.Int(0), shader->buffer)) {
        return call.Fail(invalidParameter);
    }
    SetEffectSetFrameParameters(scene.effectSet, EffectOptionsOf(scene));
    return 0;
}

int32_t RestoreBuiltIn(ScriptCall& call) {
    const bool isRestored = RestoreSceneEffect(CurrentScene(call).effectSet, call.Int(0));
    return isRestored ? 0 : call.Fail(invalidParameter);
}

int32_t SetMethod(ScriptCall& call) {
    SetShadersMethod(CurrentScene(call), call.Int(0));
    return 0;
}

// A run share.
struct EffectSetBuild {
    int lastResetShaders = 1;
};

int32_t ResetShaders(ScriptCall& call) {
    if (std::exchange(RunShare<EffectSetBuild>(call).lastResetShaders, call.Int(0)) !=
        call.Int(0)) {
        SceneRecord& scene = *call.session->scenes->mainScene;
        FreeEffectSet(DeviceOf(call), scene.effectSet);
        CreateEffectSet(DeviceOf(call), scene.effectSet, EffectOptionsOf(scene));
        ShowLightmapTiles(scene); // they went with the effects
    }
    return 0;
}

int32_t BuildAllEffects(ScriptCall& call) {
    SceneRecord& scene = *call.session->scenes->mainScene;
    std::vector<EffectSet*> others;
    for (SceneRecord* other : FollowingScenes(scene)) {
        others.push_back(&other->effectSet);
    }
    InitializeAllEffects(DeviceOf(call), scene.effectSet, EffectOptionsOf(scene), others);
    return 0;
}

void RestoreEffects(Session& session) {
    RestoreBuiltInEffects(session.scenes->mainScene->effectSet);
    for (const auto& secondary : session.scenes->secondaryScenes) {
        if (secondary != nullptr && secondary->scene != nullptr) {
            RestoreBuiltInEffects(secondary->scene->effectSet);
        }
    }
}

constexpr ScriptHandler handlers[] = {
    {"setPreShaderExterior", SetHook<&S::preShaderExterior>},
    {"setPreShaderLighting", SetHook<&S::preShaderLighting>},
    {"setPreShaderDynamic", SetHook<&S::preShaderDynamic>},
    {"setPreShaderAfterTime", SetHook<&S::preShaderAfterTime>},
    {"setPreShaderAfterClones", SetHook<&S::preShaderAfterClones>},
    {"setAfterShaderExterior", SetHook<&S::afterShaderExterior>},
    {"setAfterShaderLighting", SetHook<&S::afterShaderLighting>},
    {"setAfterShaderDynamic", SetHook<&S::afterShaderDynamic>},
    {"resetPreShader",
     ClearHooks<&S::preShaderExterior, &S::preShaderLighting, &S::preShaderDynamic,
                &S::preShaderAfterTime, &S::preShaderAfterClones, &S::afterShaderExterior,
                &S::afterShaderLighting>},
    {"resetAfterShader",
     ClearHooks<&S::afterShaderExterior, &S::afterShaderLighting, &S::afterShaderDynamic>},
    {"getPreShaderLightIndex", GetInfo<&S::PreShaderInfo::light>},
    {"getPreShaderShadowing", GetInfo<&S::PreShaderInfo::shadowing>},
    {"getPreShaderDetails", GetInfo<&S::PreShaderInfo::details>},
    {"getPreShaderLightType", GetInfo<&S::PreShaderInfo::type>},
};

constexpr ScriptHandler deviceHandlers[] = {
    {"setShaderReference", ReplaceBuiltIn}, {"restoreShaderReference", RestoreBuiltIn},
    {"setShadersMethod", SetMethod},        {"renderDrawShadowMapping", SetMethod},
    {"resetShaders", ResetShaders},         {"renderDrawInitializeShaders", BuildAllEffects},
};

} // namespace

void BindShadersSceneShaderFunctions(Session& session) {
    BindHandlers(session, handlers);
    BindHandlers(session, deviceHandlers, Gate::Device);
    AddGameHook(session, GameMoment::Stop, RestoreEffects);
}
