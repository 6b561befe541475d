// How shadows are drawn, and the maps that they are drawn with.

#include "engine/game/run_settings.h"
#include "engine/game/scene_render.h"
#include "engine/render/render_device.h"
#include "engine/scene/drawing/shading_switch.h"
#include "engine/scene/drawing/tetra_directions.h"
#include "engine/scriptapi/lights/session_switches.h"
#include "engine/scriptapi/lights/setting_handlers.h"
#include "engine/scriptapi/lights/texture_stages.h"

namespace {

template <auto field>
int32_t SetViewSwitch(ScriptCall& call) {
    SetSwitch<ViewSwitches, field>(call, call.Int(0));
    return 0;
}

int32_t SetLengthOfNewScenes(ScriptCall& call) {
    ThreadShare<NewSceneShadows>(call).shadowLengthSetting = call.Float(0);
    return 0;
}

int32_t SetPenumbra(ScriptCall& call) {
    constexpr float shareOfLength = 0.4f;
    call.session->drawing->multiConstant.y = shareOfLength * call.Float(0);
    return 0;
}

int32_t SetPenumbraOfLamp(ScriptCall& call) {
    if (SceneLight* light = ElementAt(call, 0, CurrentScene(call).lights)) {
        light->interiorPenumbra = call.Float(1);
    }
    return 0;
}

// Scripts count from low to high, and have -1 for the lowest.
int32_t SetPrecision(ScriptCall& call) {
    if (call.Int(0) >= -1 && call.Int(0) <= 1) {
        CurrentScene(call).shadowMapPrecision = 1 - call.Int(0);
    }
    return 0;
}

int32_t FreezeSunShadows(ScriptCall& call) {
    CurrentScene(call).keepExteriorShadows = call.Int(0) == 0;
    return 0;
}

// ---- Shading methods

int32_t SetMethodOfMovingLamps(ScriptCall& call) {
    SetDynamicShadersMethod(CurrentScene(call), call.Int(0));
    return 0;
}

int32_t SetMethodOfFixedLamps(ScriptCall& call) {
    SetInteriorShadersMethod(CurrentScene(call), call.Int(0));
    return 0;
}

// ---- The maps

int32_t NameSizeConstant(ScriptCall& call) {
    CurrentScene(call).shadowMapSizeVar = call.Text(0);
    return 0;
}

int32_t UseShadowMap(ScriptCall& call) {
    const int map = std::clamp(call.Int(1), 0, 3);
    UseTexture(DeviceOf(call), call.Int(0), call.session->drawing->shadowMapTexture - map);
    return 0;
}

int32_t UseLampMap(ScriptCall& call) {
    constexpr std::array<int, 3> firstMapOfQuality = {-18, -14, -10};
    const int quality = call.Int(2) == 1 || call.Int(2) == 2 ? call.Int(2) : 0;
    UseTexture(DeviceOf(call), call.Int(0),
               firstMapOfQuality[quality] - std::clamp(call.Int(1), 0, 3));
    return 0;
}

int32_t SetAngleOfLampMaps(ScriptCall& call) {
    const DrawingState usual;
    call.session->drawing->fourtyAngle = call.Float(0) >= 0 ? call.Float(0) : usual.fourtyAngle;
    return 0;
}

int32_t GetDirectionOfLampMap(ScriptCall& call) {
    if (const Vec3* found = ElementAt(call, 0, tetraDirections)) {
        Vec3 direction = *found;
        Vec3Normalize(direction);
        call.SetVector(1, direction);
    }
    return 0;
}

int32_t GetCentreOfLampMaps(ScriptCall& call) {
    call.SetVector(1, {0, 0.125f, 0});
    return 0;
}

int32_t JoinLampMaps(ScriptCall& call) {
    CurrentScene(call).fourtyProbeTarget = std::max(call.Int(0), 0);
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"setShadows", SetViewSwitch<&ViewSwitches::shadowsEnabled>},
    {"setShadowMappingDegrade", SetViewSwitch<&ViewSwitches::shadowMappingDegrade>},
    {"setSoftShadowsInGlow", SetViewSwitch<&ViewSwitches::softShadowsInGlow>},
    {"setShadowsLength", SetLengthOfNewScenes},
    {"setShadowsPenumbra", SetPenumbra},
    {"setShadowsInteriorPenumbra", SetPenumbraOfLamp},
    {"shadowsLOD", SetIfOne<&SceneRecord::shadowsLOD>},
    {"shadowsInteriorLOD", SetIfOne<&SceneRecord::shadowsInteriorLOD>},
    {"shadowMappingWide", SetFloat<&DrawingState::shadowMappingWideLimit>},
    {"forceShadowMapDistance", SetFloat<&SceneRecord::forcedShadowMapDistance>},
    {"setShadowMappingPrecision", SetPrecision},
    {"forceTreeStencilShadows", Answer<0>}, // plants throw shadows in every method
    {"calculateExteriorShadows", FreezeSunShadows},
    {"setOcclusionAgressive", SetIfOne<&SceneRecord::occlusionAggressive>},
    {"renderDrawShadowMappingDynamic", SetMethodOfMovingLamps, Gate::Device},
    {"renderDrawShadowMappingInterior", SetMethodOfFixedLamps, Gate::Device},

    {"getShadowMapOne", Get<&SceneRecord::shadowMapOneSize>},
    {"getShadowMapFourty", Get<&SceneRecord::shadowMapFourtySize>},
    {"setShadowMapSizeVarName", NameSizeConstant},
    {"setTextureShadowMap", UseShadowMap, Gate::Device},
    {"setTextureFourty", UseLampMap, Gate::Device},
    {"setFourtyAngle", SetAngleOfLampMaps},
    {"getRenderTargetFourty", GetDirectionOfLampMap},
    {"getRenderTargetFourtyCenter", GetCentreOfLampMaps},
    {"activateFourtyProbe", JoinLampMaps},
};

} // namespace

void BindLightsShadowFunctions(Session& session) {
    BindHandlers(session, handlers);
    AddGameHook(session, GameMoment::Stop,
                RestoreSwitch<ViewSwitches, &ViewSwitches::shadowsEnabled>);
    AddGameHook(session, GameMoment::Stop,
                RestoreSwitch<ViewSwitches, &ViewSwitches::shadowMappingDegrade>);
    AddGameHook(session, GameMoment::Stop,
                RestoreSwitch<ViewSwitches, &ViewSwitches::softShadowsInGlow>);
}
