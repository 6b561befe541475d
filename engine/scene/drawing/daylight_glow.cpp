#include "engine/scene/drawing/daylight_glow.h"

#include "engine/scene/daylight_tests.h"
#include "engine/scene/drawing/screen_points.h"

namespace {

constexpr int glowTexture = 1022; // a disc that fades towards its edge
constexpr float sunGlowDistance = 100, nearGlowDistance = 5;
constexpr float sunGlowSize = 64, nearGlowSize = 16;
constexpr float glowDepthOffset = 0.4f;

// How straight the camera looks in this direction.
float GlowAlpha(const RenderDevice& device, const Vec3& direction) {
    const Mat4& view = device.viewMatrix;
    Vec3 forwards = {view[2], view[6], view[10]};
    Vec3Normalize(forwards);
    return std::max(Vec3Dot(forwards, direction), 0.0f);
}

} // namespace

void DrawDayLightToScreen(SceneRecord& scene) {
    if (scene.device == nullptr) {
        return;
    }
    RenderDevice& device = *scene.device;
    const DeviceScope scope(device);
    Vec3 direction = -scene.lightDirection;
    Vec3Normalize(direction);
    // The size is that on a screen of this width.
    const float scale =
        scene.dayLightScale * 1920 / static_cast<float>(std::max(device.screenWidth, 1));
    Glow glow = {.place = scene.camera - scene.lightDirection * sunGlowDistance,
                 .size = sunGlowSize * scale,
                 .depthOffset = glowDepthOffset,
                 .color = scene.lightColor,
                 .alpha = GlowAlpha(device, direction)};
    SetGlowStates(device);
    DrawGlow(device, glow);
    if (scene.reflectionCull) {
        glow.size *= 2;
        glow.color = {1, 1, 1};
        DrawGlow(device, glow);
        DrawGlow(device, glow);
        return;
    }
    // It blinds whoever looks into the sun.
    if (!IsPointInOpenSpace(scene, scene.camera)) {
        return;
    }
    SetRenderState(device, renderDepth, depthOff);
    DrawGlow(device, {.place = scene.camera - scene.lightDirection * nearGlowDistance,
                      .size = nearGlowSize * scale,
                      .color = glow.color,
                      .alpha = glow.alpha});
}

void DrawDayLightVectorGlow(SceneRecord& scene, const Vec3& place) {
    if (scene.device == nullptr) {
        return;
    }
    RenderDevice& device = *scene.device;
    const DeviceScope scope(device);
    Vec3 direction = place - scene.camera;
    Vec3Normalize(direction);
    SetGlowStates(device);
    DrawGlow(device, {.place = scene.camera + direction * sunGlowDistance,
                      .size = sunGlowSize * scene.dayLightScale,
                      .depthOffset = glowDepthOffset,
                      .color = scene.lightColor,
                      .alpha = GlowAlpha(device, direction)});
}

void DrawGlow(RenderDevice& device, const Glow& glow) {
    const ScreenPoint centre =
        FindScreenPoint(device, glow.place, device.reflectionMatrix, glow.depthOffset);
    const float w = glow.size * centre.unitWidth, h = glow.size * centre.unitSize;
    if (centre.distance > 0 && TextureExists(device, glowTexture)) {
        DrawQuad2DDepthAlpha(device, centre.depth, 1, centre.x - w, centre.y - h, 2 * w, 2 * h, 0,
                             0, 1, 1, glow.color.x, glow.color.y, glow.color.z, glow.alpha);
    }
}

void SetGlowStates(RenderDevice& device) {
    SetRenderState(device, renderTarget, passRender);
    SetRenderState(device, renderAlphaTest, alphaTestOff);
    SetRenderState(device, renderCull, cullBack);
    SetRenderState(device, renderBlend, blendAlphaAdd);
    SetRenderState(device, renderDepth, depthOn);
    SetRenderState(device, renderDepth, depthNoWrite);
    SetCurrentTexture(device, glowTexture);
}
