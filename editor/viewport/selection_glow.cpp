#include "editor/viewport/selection_glow.h"

#include <algorithm>

#include "editor/viewport/highlight_effects.h"
#include "editor/viewport/view_buffers.h"
#include "editor/viewport/view_space.h"
#include "editor/viewport/view_state.h"
#include "editor/viewport/view_visibility.h"
#include "engine/mesh/transforms.h"
#include "engine/render/builtin_textures.h"
#include "engine/render/drawing.h"
#include "engine/render/effect_parameters.h"
#include "engine/scene/scene_record.h"

namespace {

constexpr int maskTarget = 50045;

bool HasNormals(const VertexBuffer* buffer) {
    return buffer != nullptr && (buffer->flags & bufferNormal);
}

void DrawSelectionMask(EditorProgram& program, ObjectRef object) {
    const SceneRecord& scene = CurrentScene(program);
    const HighlightEffects& effects = *program.highlights;
    SetWorldMatrix(program.device, StandingPlacement(ObjectOf(scene, object)));
    SetRenderState(program.device, renderCull, CullingOf(scene, object));
    const int source = object.added ? SourceOfInstance(scene, object.index) : -1;
    for (const int index : {source, object.index}) {
        if (index >= 0) {
            VertexBuffer* buffer = ViewBufferOf(program, {object.added, index});
            VertexBuffer* effect =
                (HasNormals(buffer) ? effects.effSelTsN : effects.effSelTs).get();
            SetEffectConstant(effect, "Color", {1, 1, 1});
            DrawViewBuffer(program, buffer, effect);
        }
    }
}

// Comes back to the target and the viewport that the view is drawn into.
void DrawMasks(EditorProgram& program, std::span<const ObjectRef> objects) {
    RenderDevice& device = program.device;
    const int viewTarget = device.currentTargetId;
    const ScopedValue keepViewport(device.activeViewport, device.activeViewport);
    const ScopedValue keepScissor(device.activeScissor, device.activeScissor);
    const ScopedValue keepMatrix(device.viewportMatrix, device.viewportMatrix);
    const ScopedValue keep2D(device.batch2D.projection2D, device.batch2D.projection2D);
    SelectRenderTarget(device, maskTarget);
    ClearTargetBlack(device);
    for (const ObjectRef object : objects) {
        DrawSelectionMask(program, object);
    }
    SelectRenderTarget(device, viewTarget);
}

VertexBuffer* HighlightEffectOf(EditorProgram& program, ObjectRef object, bool hasNormals) {
    const SceneRecord& scene = CurrentScene(program);
    const HighlightEffects& effects = *program.highlights;
    const bool isSecond =
        object.index == scene.selectedObjectIndex[1] && !IsCurrentInView(scene, object);
    if (!hasNormals) {
        return (isSecond ? effects.effSel2 : effects.effSel).get();
    }
    if (StateOf(scene, object).selected) {
        return effects.effSel2N.get();
    }
    SetEffectFloat(effects.effSelN.get(), "Color", isSecond ? 0.5f : 0.75f);
    return effects.effSelN.get();
}

} // namespace

void DrawViewBuffer(EditorProgram& program, VertexBuffer* buffer, VertexBuffer* effect) {
    constexpr int faintestAlpha = 16;
    RenderDevice& device = program.device;
    if (buffer == nullptr) {
        return;
    }
    buffer->centre = CurrentEditor(program).camera.cameraEye;
    SetEffectWorld(effect, "WORLD");
    SetEffectViewProj(effect, "VIEWPROJ");
    SetEffectTexture(effect, "Tex", whiteTexture); // reflecting buffers bind other names
    SetRenderState(device, renderAlphaTest, alphaTestOn);
    SetRenderState(device, renderAlphaTest, faintestAlpha);
    SetCurrentEffectBuffer(device, effect);
    SetCurrentVertexBuffer(device, buffer);
    DrawVertexBuffer(device);
    SetCurrentEffectBuffer(device, nullptr);
    SetRenderState(device, renderAlphaTest, alphaTestOff);
}

void DrawSelectionGlow(EditorProgram& program, std::span<const ObjectRef> objects) {
    constexpr float faintest = 0.3f;
    if (objects.empty() || IsGameShown(program) || !ViewOf(program).selectionGlowAllowed) {
        return;
    }
    RenderDevice& device = program.device;
    const SceneRecord& scene = CurrentScene(program);
    const HighlightEffects& effects = *program.highlights;
    DrawMasks(program, objects);

    const bool isWide = !scene.multiSelectMode && IsCurrentInView(scene, objects[0]);
    const std::shared_ptr<VertexBuffer>& glow = isWide ? effects.effDof : effects.effDof2;
    SetEffectFloat(glow.get(), "BLEND", std::max(std::sin(effects.selectionPulseAngle), faintest));
    ResetViewStates(device);
    SetRenderState(device, renderDepth, depthOff);
    SetRenderState(device, renderBlend, blendAlpha);
    SetCurrentTexture(device, RenderTargetTextureIndex(maskTarget));
    Set2DBatchEffect(device, glow);
    const GpuViewport& view = device.activeViewport;
    DrawQuad2D(device, view.x, view.y, view.width, view.height, 0, 0, 1, 1, 1, 1, 1);
    Set2DBatchEffect(device, nullptr);
    SetCurrentTexture(device, whiteTexture);
    ResetViewStates(device);
}

void DrawSelectionHighlight(EditorProgram& program, ObjectRef object) {
    if (IsGameShown(program)) {
        return;
    }
    RenderDevice& device = program.device;
    const bool isCurrent = IsCurrentInView(CurrentScene(program), object);
    const int bias = highlightBias + (isCurrent ? currentSurfaceBias : 0);
    VertexBuffer* buffer = ViewBufferOf(program, object);
    SetRenderState(device, renderDepth, depthNoWrite);
    SetRenderState(device, renderBlend, blendAdd);
    SetRenderState(device, renderDepthBias, bias);
    DrawViewBuffer(program, buffer, HighlightEffectOf(program, object, HasNormals(buffer)));
    SetRenderState(device, renderDepthBias, 0);
    SetRenderState(device, renderBlend, blendOff);
    SetRenderState(device, renderDepth, depthOn);
}
