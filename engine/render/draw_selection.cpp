#include "engine/render/draw_selection.h"

#include <utility>

#include "engine/render/render_device.h"

namespace {

void ChangeStage(RenderDevice& device, int stage, int texture) {
    if (device.selection.textureStages[stage] != texture) {
        Flush2DBatch(device);
        device.selection.textureStages[stage] = texture;
    }
}

} // namespace

VertexBuffer& ShownBuffer(const DrawSelection& selection, VertexBuffer& buffer) {
    const bool isReplaced = selection.bufferRedirect && buffer.alternateBuffer != nullptr;
    return isReplaced ? *buffer.alternateBuffer : buffer;
}

void SetCurrentVertexBuffer(RenderDevice& device, VertexBuffer* buffer) {
    FlushLineBatch(device);
    device.selection.currentVertexBuffer =
        buffer != nullptr ? &ShownBuffer(device.selection, *buffer) : nullptr;
}

void SetCurrentEffectBuffer(RenderDevice& device, VertexBuffer* buffer) {
    device.selection.currentEffectBuffer = buffer;
}

void SetCurrentDrawHook(RenderDevice& device, const DrawHook* hook) {
    device.selection.currentDrawHook = hook;
}

void SetRenderCallback(RenderDevice& device, int kind, RenderCallback callback) {
    if (kind >= -1 && kind <= 5) {
        device.selection.textureCallbacks[kind + 1] = std::move(callback);
    }
}

void SetCurrentRangeId(RenderDevice& device, int id) {
    device.selection.currentRangeId = id;
}

void SetVertexBufferRedirect(RenderDevice& device, bool on) {
    device.selection.bufferRedirect = on;
}

void SetCurrentTexture(RenderDevice& device, int texture) {
    FlushLineBatch(device);
    ChangeStage(device, 0, texture);
    device.selection.stageLightmap0 = -1;
}

void SetCurrentTexture2(RenderDevice& device, int texture) {
    ChangeStage(device, 1, texture);
    device.selection.stageLightmap1 = -1;
}

void SetTextureStage(RenderDevice& device, int stage, int texture) {
    if (stage >= 2 && stage < textureStageCount) {
        ChangeStage(device, stage, texture);
    }
}

int ApplyDrawHook(const DrawHook& hook, VertexBuffer& effect, int texture, int texture2,
                  int hookValue) {
    return hook.handler ? hook.handler(effect, texture, texture2, hookValue) : 1;
}
