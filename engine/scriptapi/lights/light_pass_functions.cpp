// Light that scripts draw themselves, and what they may ask while the engine draws.

#include "engine/game/draw_sequence.h"
#include "engine/game/game_camera.h"
#include "engine/game/scene_render.h"
#include "engine/render/effect_parameters.h"
#include "engine/scene/drawing/lamp_lists.h"
#include "engine/scene/drawing/light_passes.h"
#include "engine/scene/drawing/script_shadows.h"
#include "engine/scene/drawing/volume_draws.h"
#include "engine/scene/view_culling.h"
#include "engine/scriptapi/lights/setting_handlers.h"

namespace {

float Inverse(float value) {
    return value != 0 ? 1 / value : 0;
}

// ---- A lamp for one moment

// In the slot behind the scene's lamps, which belongs to nobody.
int ScratchLight(const RenderDevice& device) {
    return std::clamp(device.lightCount, 0, deviceLightCount - 1);
}

// The arguments: position, colour, attenuation, perhaps the range; of spots their direction, and of
// thrown pictures the texture; then whether there are shadows.
template <LightKind kind, bool withRange>
int32_t DrawLamp(ScriptCall& call) {
    constexpr float usualRange = 12;
    RenderDevice& device = DeviceOf(call);
    int argument = 3;
    const float range = withRange ? call.Float(argument++) : usualRange;
    const ScopedValue lightCount(device.lightCount, device.lightCount);
    ScenePass pass(*call.session->drawing, CurrentScene(call));
    PassLight light = MovingLight(pass, ScratchLight(device), call.Vector(0), call.Vector(1),
                                  call.Float(2), range);
    light.kind = kind;
    if (kind != LightKind::Point) {
        light.direction = call.Vector(argument++);
        Vec3Normalize(light.direction);
    }
    if (kind == LightKind::SpotMap) {
        light.texture = DeviceTexture(call, argument++);
        light.scale = range;
    }
    if (light.attenuation > 0 && light.range > 0 &&
        pass.state.plainViewTarget != device.currentTargetId) {
        DrawLightPass(pass, light, {.castShadows = call.Int(argument) != 0});
    }
    return 0;
}

// ---- Values for the effects of scripts

void GiveLight(VertexBuffer* effect, const std::array<std::string_view, 4>& names,
               const Vec3& position, const Vec3& color, float attenuation, float range) {
    constexpr float fullTo = 0.7f; // of the range
    const float end = fullTo * range;
    SetEffectConstant(effect, names[0], position);
    SetEffectConstant(effect, names[1], color);
    SetEffectFloat(effect, names[2], Inverse(attenuation));
    SetEffectConstant(effect, names[3], {range, end, Inverse(range - end)});
}

int32_t GiveLightByUsualNames(ScriptCall& call) {
    const ScriptShader* shader = FindShader(call, 0);
    if (shader == nullptr) {
        return -1;
    }
    GiveLight(shader->buffer.get(), {"Light", "Color", "Attenuation", "Range"}, call.Vector(1),
              call.Vector(2), call.Float(3), call.Float(4));
    return 0;
}

int32_t GiveLightByNames(ScriptCall& call) {
    const ScriptShader* shader = FindShader(call, 0);
    if (shader == nullptr) {
        return -1;
    }
    GiveLight(shader->buffer.get(), {call.Text(1), call.Text(3), call.Text(5), call.Text(7)},
              call.Vector(2), call.Vector(4), call.Float(6), call.Float(8));
    return 0;
}

int32_t GiveLightOfShadows(ScriptCall& call) {
    const ScriptShader* shader = FindShader(call, 0);
    if (shader == nullptr) {
        return -1;
    }
    SetEffectConstant(shader->buffer.get(), call.Text(1), call.session->drawing->shadowMapLight);
    return 0;
}

// ---- How lamps are drawn

int32_t SetLampFactors(ScriptCall& call) {
    SceneRecord& scene = CurrentScene(call);
    scene.varsLights = call.Int(0) == 1;
    if (scene.varsLights) {
        scene.varsLightsX = call.Float(1);
        scene.varsLightsZ = call.Float(2);
    }
    return 0;
}

int32_t SetFalloff(ScriptCall& call) {
    SetDynamicLightFalloff(*call.session->drawing, CurrentScene(call), call.Float(0));
    return 0;
}

template <DrawingStage stage>
int32_t IsDrawing(ScriptCall& call) {
    return call.session->drawing->drawingStage == stage;
}

// ---- Shadows for scripts that draw the lit objects themselves

// The device looks from the scene's camera, over the whole view.
void UseCameraView(ScriptCall& call) {
    RenderDevice& device = DeviceOf(call);
    const int width = ViewportWidth(*call.session), height = ViewportHeight(*call.session);
    SetViewport(device, 0, 0, width, height);
    SetProjectionForSize(device, width, height);
    SetViewMatrix(device, CurrentScene(call).viewMatrix);
}

bool CanBeSeen(const SceneRecord& scene, const Vec3& position, float range) {
    return Vec3Length(position - scene.camera) < range ||
           IsShadowSphereInView(scene, position, range / 2);
}

int32_t BuildShadowsOfNewLight(ScriptCall& call) {
    const ScriptShadowOptions options = {.castShadows = call.Int(4) != 0, .details = call.Int(5)};
    RenderDevice& device = DeviceOf(call);
    SceneRecord& scene = CurrentScene(call);
    DrawingState& state = *call.session->drawing;
    const Vec3 place = call.Vector(0), color = call.Vector(1);
    UseCameraView(call);
    if (call.Int(6) != 0) {
        return RenderDirectionalLightShadows(state, scene, place, color, options);
    }
    const float range = call.Float(3);
    if (!CanBeSeen(scene, place, range)) {
        return -1;
    }
    const int light = ScratchLight(device);
    SetLight(device, light, place, color.x, color.y, color.z, call.Float(2), range);
    return RenderPointLightShadows(state, scene, light, options);
}

int32_t BuildShadowsOfLight(ScriptCall& call) {
    const ScriptShadowOptions options = {.castShadows = call.Int(1) != 0, .details = call.Int(2)};
    SceneRecord& scene = CurrentScene(call);
    DrawingState& state = *call.session->drawing;
    UseCameraView(call);
    if (call.Int(0) < 0) {
        return RenderDirectionalLightShadows(state, scene, scene.lightDirection, scene.lightColor,
                                             options);
    }
    const DeviceLight* light = ElementAt(call, 0, DeviceOf(call).lights);
    return light != nullptr && CanBeSeen(scene, light->position, light->range) &&
           RenderPointLightShadows(state, scene, call.Int(0), options);
}

int32_t DrawWithShadows(ScriptCall& call) {
    const ScopedValue shadows(SessionShare<ViewSwitches>(call).shadowsEnabled, call.Int(1));
    DrawSceneToTarget(*call.session, call.Int(0) == 1);
    return 0;
}

// Of the object that the script draws at the moment.
int32_t DrawShadowVolume(ScriptCall& call) {
    const DrawSequence& draw = ThreadShare<DrawSequence>(call);
    SceneRecord& scene = CurrentScene(call);
    if (IsAddedObject(scene, draw.drawObjectIndex) &&
        ElementAt(call, 0, DeviceOf(call).lights) != nullptr) {
        DrawAddedShadowVolumeAt(*call.session->drawing, scene, draw.drawObjectIndex, call.Int(0),
                                draw.drawMatrix);
    }
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"drawLight", DrawLamp<LightKind::Point, false>, Gate::Device},
    {"drawLightWithRange", DrawLamp<LightKind::Point, true>, Gate::Device},
    {"drawSpotLight", DrawLamp<LightKind::Spot, false>, Gate::Device},
    {"drawSpotLightWithRange", DrawLamp<LightKind::Spot, true>, Gate::Device},
    {"drawSpotMap", DrawLamp<LightKind::SpotMap, false>, Gate::Device},
    {"drawSpotMapWithRange", DrawLamp<LightKind::SpotMap, true>, Gate::Device},

    {"setDynamicLightParams", GiveLightByUsualNames, Gate::Device},
    {"setDynamicLightParamsNames", GiveLightByNames, Gate::Device},
    {"drawRenderSetLight", GiveLightOfShadows, Gate::Device},

    {"setVarsLights", SetLampFactors},
    {"setFallOffDynamicLight", SetFalloff},
    {"lightDrawThresold", SetFloat<&SceneRecord::lightDrawThreshold>},
    {"setFullDrawDynamicLight", SetUnlessZero<&SceneRecord::fullDrawDynamicLight>},

    {"isWhileDrawingAmbient", IsDrawing<DrawingStage::Ambient>},
    {"isWhileDrawingLight", IsDrawing<DrawingStage::Light>},
    {"isWhileDrawingLightSecondary", IsDrawing<DrawingStage::LightSecondary>},
    {"isWhileDrawingDynamicLight", IsDrawing<DrawingStage::DynamicLight>},
    {"isWhileDrawingDynamicLightSecondary", IsDrawing<DrawingStage::DynamicLightSecondary>},
    {"isWhileDrawingDayLight", IsDrawing<DrawingStage::DayLight>},

    {"drawRenderShadows", BuildShadowsOfNewLight, Gate::Device},
    {"drawRenderShadowsBuiltIn", BuildShadowsOfLight, Gate::Device},
    {"renderDrawSceneShadows", DrawWithShadows, Gate::Device},
    {"drawAddedDrawShadows", DrawShadowVolume, Gate::Device},
};

} // namespace

void BindLightsLightPassFunctions(Session& session) {
    BindHandlers(session, handlers);
}
