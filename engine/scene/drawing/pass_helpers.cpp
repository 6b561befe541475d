#include "engine/scene/drawing/pass_helpers.h"

#include <algorithm>
#include <cmath>

#include "engine/render/render_device.h"
#include "engine/scene/scene_drawing.h"

namespace {

constexpr int wideTargets = 36; // of renderTargetSetup: pictures have the aspect of the view

// The buffer that draws take; null: it has no draw ranges.
VertexBuffer* DrawnRanges(const SceneShading& scene, VertexBuffer* buffer) {
    if (buffer != nullptr && scene.sameShaderForLod && scene.device != nullptr &&
        scene.device->selection.bufferRedirect && buffer->alternateBuffer != nullptr) {
        buffer = buffer->alternateBuffer.get();
    }
    return buffer != nullptr && buffer->drawFilterOn ? buffer : nullptr;
}

const ShaderContexts* ContextsOfTexture(const SceneShading& scene, int texture) {
    const bool exists =
        texture >= 0 && static_cast<size_t>(texture) < scene.materialShaderContexts.size();
    return exists ? scene.materialShaderContexts[texture].get() : nullptr;
}

} // namespace

void SetDeviceTargetForPass(SceneShading& scene, int targetId) {
    if (scene.device == nullptr) {
        return;
    }
    RenderDevice& device = *scene.device;
    SetRenderState(device, renderTarget, targetId);
    const bool hasSize = device.projectionWidth > 0;
    const int width = hasSize ? device.projectionWidth : device.screenWidth;
    const int height = hasSize ? device.projectionHeight : device.screenHeight;
    if (targetId != screenTargetId) {
        SetRenderState(device, renderTargetSetup, wideTargets);
        SetProjectionForSize(device, width, height);
        return;
    }
    SetViewport(device, 0, 0, width, height);
    if (hasSize) {
        SetProjectionForSize(device, width, height);
    } else {
        UpdateProjection(device);
    }
}

int NumberMaterialContextTextures(const SceneShading& scene, VertexBuffer* buffer,
                                  std::vector<int>& parts) {
    parts.assign(1, -1);
    VertexBuffer* drawn = DrawnRanges(scene, buffer);
    if (drawn != nullptr) {
        for (DrawRange& range : drawn->drawRanges) {
            range.rangeId = -1;
            if (ContextsOfTexture(scene, range.texture) != nullptr) {
                range.rangeId = static_cast<int>(parts.size());
                parts.push_back(range.texture);
            }
        }
    }
    return static_cast<int>(parts.size());
}

void ClearMaterialContextNumbers(const SceneShading& scene, VertexBuffer* buffer) {
    VertexBuffer* drawn = DrawnRanges(scene, buffer);
    if (drawn != nullptr) {
        for (DrawRange& range : drawn->drawRanges) {
            range.rangeId = -1;
        }
    }
}

const ShaderContexts* MaterialContextFor(const SceneShading& scene, const SceneObjectState& object,
                                         int part) {
    const ShaderContexts* contexts = ContextsOfTexture(scene, part);
    return contexts != nullptr ? contexts : object.shaderContexts.get();
}

void SortDescendingByKey(std::span<DrawOrderKey> keys) {
    if (keys.size() < 2) {
        return;
    }
    for (DrawOrderKey& entry : keys) {
        if (std::isnan(entry.key)) {
            entry.key = 0;
        }
    }
    std::ranges::sort(keys, std::ranges::greater(), &DrawOrderKey::key);
}
