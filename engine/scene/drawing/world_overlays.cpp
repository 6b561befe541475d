#include "engine/scene/drawing/world_overlays.h"

#include "engine/render/drawing.h"
#include "engine/render/effect_parameters.h"

namespace {

constexpr int leafEdge = 128; // alpha from which a leaf's shadow covers the ground

void SetOverlayStates(RenderDevice& device, int depthBias) {
    SetRenderState(device, renderDepth, depthOn);
    SetRenderState(device, renderDepth, depthNoWrite);
    SetRenderState(device, renderCull, cullBack);
    SetRenderState(device, renderBlend, blendOff);
    SetRenderState(device, renderDepthBias, depthBias);
}

void DrawOverlays(const SceneRecord& scene, std::shared_ptr<VertexBuffer> WorldObjectState::*buffer,
                  VertexBuffer* effect) {
    RenderDevice& device = *scene.device;
    SetCurrentEffectBuffer(device, effect);
    for (const WorldObjectState& state : scene.worldStates) {
        if (state.inView && state.*buffer != nullptr) {
            SetCurrentVertexBuffer(device, (state.*buffer).get());
            DrawVertexBuffer(device);
        }
    }
}

} // namespace

void DrawVegetalShadows(DrawingState&, SceneRecord& scene) {
    if (scene.device == nullptr || scene.vegetals.empty()) {
        return;
    }
    RenderDevice& device = *scene.device;
    const DeviceScope scope(device);
    Mat4 towardsSun;
    Mat4TranslateVec(towardsSun, scene.lightDirection * -0.05f);
    SetWorldMatrix(device, towardsSun);
    SetOverlayStates(device, 8);
    SetRenderState(device, renderMultiTextureA, 0); // the ground times the shadow
    SetRenderState(device, renderMultiTextureB, 0);
    SetRenderState(device, renderAlphaTest, alphaTestOn);
    SetRenderState(device, renderAlphaTest, leafEdge);
    device.textureBase = scene.bumpMapping ? prelitTextureOffset : 0;
    DrawOverlays(scene, &WorldObjectState::vegetalShadowBuffer, nullptr);
}

void DrawWorldPrecalcOverlays(DrawingState&, SceneRecord& scene) {
    const std::shared_ptr<VertexBuffer> effect =
        SceneEffectOf(scene.effectSet, "EFFECT_SCRIPT_LIGHTMAPS");
    if (scene.device == nullptr || effect == nullptr) {
        return;
    }
    RenderDevice& device = *scene.device;
    const DeviceScope scope(device);
    ResetWorldMatrix(device);
    SetOverlayStates(device, 12);
    device.textureBase = 0;
    SetEffectViewProj(effect.get(), "VIEWPROJ");
    SetEffectWorld(effect.get(), "WORLD");
    DrawOverlays(scene, &WorldObjectState::emittanceBuffer, effect.get());
}
