#include "engine/scene/drawing/script_shadows.h"

#include "engine/scene/drawing/script_shaders.h"
#include "engine/scene/drawing/shading_methods.h"
#include "engine/scene/drawing/shadow_building.h"

namespace {

constexpr float sunRange = 1000;

// Leaves the device as the light's pass has it, but draws also write their depth: there may have
// been none before.
bool PrepareLight(ScenePass& pass, PassLight light, const ScriptShadowOptions& options) {
    RenderDevice& device = pass.device;
    ScenePass lit = pass;
    lit.purpose = DrawPurpose::Light;
    lit.reach = LightReach::Distance;
    lit.method = pass.scene.shadersMethod[2];
    EnsureEffects(lit);
    SetViewMatrix(device, pass.scene.viewMatrix);
    const int mapClass = 2 - std::clamp(options.details, 0, 2);
    const bool hasShadows = options.castShadows && BuildShadows(lit, light, {.mapClass = mapClass});

    const auto stored = std::make_shared<const PassLight>(light);
    pass.state.scriptLight = stored;
    lit.light = stored.get();
    UpdateScriptShaders(lit);
    SetPassStates(lit);
    SetRenderState(device, renderDepth, depthOn);
    if (light.probeTexture != noTexture) {
        SetCurrentTexture(device, light.probeTexture);
    }
    return hasShadows;
}

} // namespace

bool RenderPointLightShadows(DrawingState& state, SceneRecord& scene, int light,
                             const ScriptShadowOptions& options) {
    if (scene.device == nullptr || light < 0 || light >= deviceLightCount) {
        return false;
    }
    ScenePass pass(state, scene);
    const DeviceLight lamp = scene.device->lights[light];
    return PrepareLight(
        pass, MovingLight(pass, light, lamp.position, lamp.color, lamp.attenuation, lamp.range),
        options);
}

bool RenderDirectionalLightShadows(DrawingState& state, SceneRecord& scene, const Vec3& direction,
                                   const Vec3& color, const ScriptShadowOptions& options) {
    if (scene.device == nullptr) {
        return false;
    }
    ScenePass pass(state, scene);
    PassLight sun = DaylightOfScene(pass);
    sun.direction = direction;
    Vec3Normalize(sun.direction);
    sun.color = color;
    // A number of its own, so that the scene's sun keeps its maps.
    sun.number = scene.device->lightCount;
    SetLight(*scene.device, sun.number,
             scene.target - direction * ReachOfSunMap(state, scene).distance, color.x, color.y,
             color.z, 0, sunRange);
    return PrepareLight(pass, sun, options);
}
