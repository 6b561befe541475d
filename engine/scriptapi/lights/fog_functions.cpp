// Fog and glow.

#include "engine/game/fog_layers.h"
#include "engine/game/glow_pass.h"
#include "engine/game/scene_render.h"
#include "engine/game/script_callbacks.h"
#include "engine/render/render_device.h"
#include "engine/scene/drawing/scene_pass.h"
#include "engine/scene/scene_textures.h"
#include "engine/scriptapi/arguments/variable_arguments.h"
#include "engine/scriptapi/lights/session_switches.h"
#include "engine/scriptapi/lights/setting_handlers.h"

namespace {

// ---- Fog

template <FogMode mode>
int32_t SetFog(ScriptCall& call) {
    FogSettings& fog = RunShare<FogSettings>(call);
    fog.fogMode = mode;
    if (mode != fogOff) {
        fog.fogTexture = call.Int(0);
        fog.fogNearDistance = call.Float(1);
        fog.fogFarDistance = call.Float(2);
    }
    return 0;
}

int32_t SetFogColor(ScriptCall& call) {
    FogSettings& fog = RunShare<FogSettings>(call);
    fog.fogRed = call.Int(0);
    fog.fogGreen = call.Int(1);
    fog.fogBlue = call.Int(2);
    return 0;
}

int32_t SetFogLayers(ScriptCall& call) {
    RunShare<FogSettings>(call).fogLayerCount = call.Int(0);
    return 0;
}

int32_t SetFogAlpha(ScriptCall& call) {
    RunShare<FogSettings>(call).fogAlpha = call.Float(0);
    return 0;
}

// ---- Glow of the finished picture

int32_t SetGlow(ScriptCall& call) {
    GlowSettings& glow = RunShare<GlowSettings>(call);
    glow.glowLevelOverride = call.Int(0);
    glow.highlightLevelOverride = call.Int(1);
    return 0;
}

int32_t SetGlowShape(ScriptCall& call) {
    GlowSettings& glow = RunShare<GlowSettings>(call);
    glow.glowAspect = call.Float(0);
    glow.glowDivision = call.Float(1);
    return 0;
}

int32_t SetGlowFunction(ScriptCall& call) {
    RunShare<DrawCallbacks>(call).glowFunction = NamedFunction(call, 0);
    return 0;
}

int32_t SetShadowsInGlow(ScriptCall& call) {
    RunShare<GlowSettings>(call).shadowsInGlow = call.Int(0) == 1;
    return 0;
}

int32_t UseGlowTextures(ScriptCall& call) {
    SetSwitch<GlowOptions, &GlowOptions::glowTextureShift>(
        call, call.Int(0) == 1 ? glowTextureOffset : 0);
    return 0;
}

int32_t MakeGlowTextures(ScriptCall& call) {
    SetGlowTextures(CurrentScene(call), call.Int(0) == 1);
    return UseGlowTextures(call);
}

// ---- Glow that scripts draw. Their result is a target, to be drawn as they like.

template <bool isPow2>
int32_t DrawGlow(ScriptCall& call) {
    const ScriptCallback function = NamedFunction(call, 2);
    if (!function) {
        return 0;
    }
    Session& session = *call.session;
    {
        // The function may change it.
        int& shadows = SessionShare<ViewSwitches>(call).shadowsEnabled;
        const ScopedValue keepShadows(shadows, int{shadows});
        DrawGlowSource(session, [&] { RunCallback(session, function); });
    }
    BlurGlow(session, RenderTargetTextureIndex(glowSourceTarget),
             {.glow = call.Int(0), .focus = call.Int(1), .isPow2 = isPow2});
    return glowBlurTarget;
}

// Of one of the first nine targets, else of the texture that is in use.
template <bool isPow2>
int32_t BlurTarget(ScriptCall& call) {
    constexpr int blurredTargets = 9;
    const int target = RenderTargetIndex(call.Int(2));
    const int texture = target >= 0 && target < blurredTargets
                            ? RenderTargetTextureIndex(call.Int(2))
                            : DeviceOf(call).selection.textureStages[0];
    BlurGlow(*call.session, texture, {.glow = call.Int(0), .focus = call.Int(1), .isPow2 = isPow2});
    return glowBlurTarget;
}

constexpr ScriptHandler handlers[] = {
    {"setVolumetricFog", SetFog<fogWritesDepth>},
    {"setVolumetricFogNoErase", SetFog<fogKeepsDepth>},
    {"unsetFog", SetFog<fogOff>},
    {"setColorFog", SetFogColor},
    {"setDetailFog", SetFogLayers},
    {"setFogAlpha", SetFogAlpha},

    {"setGlow", SetGlow},
    {"setGlowMisc", SetGlowShape},
    {"setGlowFunction", SetGlowFunction},
    {"setShadowsGlow", SetShadowsInGlow},
    {"setGlowTextureShift", UseGlowTextures},
    {"setGlowTextureShiftReload", MakeGlowTextures, Gate::Device},
    {"renderDrawGlow", DrawGlow<false>, Gate::Device},
    {"renderDrawGlowPow2", DrawGlow<true>, Gate::Device},
    {"renderDrawGlowSurface", BlurTarget<false>, Gate::Device},
    {"renderDrawGlowSurfacePow2", BlurTarget<true>, Gate::Device},
};

} // namespace

void BindLightsFogFunctions(Session& session) {
    BindHandlers(session, handlers);
    AddGameHook(session, GameMoment::Stop,
                RestoreSwitch<GlowOptions, &GlowOptions::glowTextureShift>);
}
