#include "engine/game/glow_pass.h"

#include "engine/game/run_settings.h"
#include "engine/game/run_shares.h"
#include "engine/game/script_callbacks.h"
#include "engine/render/builtin_textures.h"
#include "engine/scene/drawing/daylight_glow.h"
#include "engine/scene/drawing/scene_pass.h"
#include "engine/session/game_host.h"

namespace {

void SetFlatStates(RenderDevice& device, int blend, int texture) {
    SetRenderState(device, renderDepth, depthOff);
    SetRenderState(device, renderAlphaTest, alphaTestOff);
    SetRenderState(device, renderCull, cullBack);
    SetRenderState(device, renderBlend, blend);
    device.textureBase = 0;
    SetCurrentTexture(device, texture);
}

void CoverView(RenderDevice& device, int blend, int texture, float brightness) {
    const DeviceScope scope(device);
    SetFlatStates(device, blend, texture);
    const GpuViewport& view = device.activeViewport;
    DrawQuad2DAlpha(device, view.x, view.y, view.width, view.height, 0, 0, 1, 1, brightness,
                    brightness, brightness, 1);
}

} // namespace

void DrawGlowSource(Session& session, const std::function<void()>& draw) {
    RenderDevice& device = *session.host->device;
    SceneRecord& scene = *session.scenes->mainScene;
    const DeviceScope scope(device);
    const int shift = SessionShare<GlowOptions>(session).glowTextureShift;
    const ScopedValue textures(scene.textureSlotBase, shift != 0 ? shift : scene.textureSlotBase);
    const ScopedValue occlusion(scene.occlusionAggressive, false);
    device.textureBase = shift;
    // The projection stays that of the view, whatever the target's shape is.
    device.projectionDistance *=
        static_cast<float>(device.renderTargets[RenderTargetIndex(glowSourceTarget)].height) /
        std::max(device.activeViewport.height, 1.0f);
    SetRenderState(device, renderTarget, glowSourceTarget);
    SetRenderState(device, renderDepth, depthOn);
    SetRenderState(device, renderCull, cullBack);
    ClearTargetBlack(device);
    draw();
}

void BlurGlow(Session& session, int texture, const GlowBlur& blur) {
    RenderDevice& device = *session.host->device;
    const GlowSettings& settings = RunShare<GlowSettings>(session);
    const float aspect = device.viewport.width / std::max(device.viewport.height, 1.0f);
    const float reach = settings.glowDivision * static_cast<float>(blur.glow);
    const DeviceScope scope(device);
    SetRenderState(device, renderTarget, glowBlurTarget);
    SetFlatStates(device, blendOff, texture);
    (blur.isPow2 ? DrawParamQuad2 : DrawParamQuad)(
        device, 0, 0, device.activeViewport.width, device.activeViewport.height,
        reach > 0 ? 1 / reach : 0, blur.focus, settings.glowAspect, aspect);
}

void DrawGlowPass(Session& session, const std::function<void(bool fullPass)>& drawView) {
    RenderDevice& device = *session.host->device;
    const GlowSettings settings = RunShare<GlowSettings>(session);
    const GlowOptions& options = SessionShare<GlowOptions>(session);
    const auto chosen = [](int ofScript, int usual) { return ofScript >= 0 ? ofScript : usual; };
    const GlowBlur blur = {
        .glow = chosen(settings.glowLevelOverride, options.glowLevel),
        .focus = chosen(settings.highlightLevelOverride, options.highlightLevel)};
    if (blur.glow == 0 || !IsTargetScreen(device)) {
        return;
    }
    DrawGlowSource(session, [&] {
        if (const ScriptCallback function = RunShare<DrawCallbacks>(session).glowFunction) {
            RunCallback(session, function);
            return;
        }
        drawView(settings.shadowsInGlow);
        // The middle of the picture, where the player looks, glows least.
        const bool isInverse = RunShare<TimeMachine>(session).timeMachineSwitch != 0;
        CoverView(device, isInverse ? blendInverseAlpha : blendAlpha, discTexture, 0);
        if (SceneRecord& scene = *session.scenes->mainScene; scene.dayLightGlowOn) {
            DrawDayLightToScreen(scene);
        }
    });
    BlurGlow(session, RenderTargetTextureIndex(glowSourceTarget), blur);
    CoverView(device, blendAlphaAdd, RenderTargetTextureIndex(glowBlurTarget), 1);
}
