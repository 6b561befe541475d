#include "engine/render/render_targets.h"

#include "engine/render/quad_states.h"
#include "engine/render/render_device.h"

namespace {

constexpr int firstTargetToo = 14; // what older callers pass for the first target

} // namespace

bool CreateRenderTarget(RenderDevice& device, int index, int width, int height) {
    if (device.gpu == nullptr || index < 0 || index >= renderTargetLimit) {
        return false;
    }
    std::unique_ptr<GpuTarget> target = device.gpu->CreateTarget(width, height);
    if (target == nullptr) {
        return false;
    }
    RenderTarget& changed = device.renderTargets[index];
    changed.target = std::move(target);
    changed.width = width;
    changed.height = height;
    return true;
}

void ReleaseRenderTarget(RenderDevice& device, int index) {
    if (index >= 0 && index < renderTargetLimit) {
        device.renderTargets[index].target = nullptr;
    }
}

bool ReadRenderTarget(RenderDevice& device, int id, ImageBuffer& image) {
    const int index = RenderTargetIndex(id);
    return index >= 0 && ReadTarget(device, device.renderTargets[index].target.get(), image);
}

bool ReadTarget(RenderDevice& device, const GpuTarget* target, ImageBuffer& image) {
    if (target == nullptr || device.gpu == nullptr) {
        return false;
    }
    FinishScopedQuads(device);
    std::optional<std::vector<uint8_t>> pixels = device.gpu->ReadTexture(*target->color);
    if (!pixels) {
        return false;
    }
    image = {std::move(*pixels), target->color->width, target->color->height};
    return true;
}

void SelectRenderTarget(RenderDevice& device, int id) {
    const int index = id == firstTargetToo ? 0 : RenderTargetIndex(id);
    if (id != screenTargetId && index < 0) {
        return;
    }
    Flush2DBatch(device);
    device.renderStateCache[cachedTarget] = id;
    if (id == screenTargetId) {
        device.currentTargetId = screenTargetId;
        device.activeViewport = device.viewport;
        device.activeScissor = device.scissor;
        Build2DProjection(device.batch2D.projection2D, static_cast<float>(device.screenWidth),
                          static_cast<float>(device.screenHeight));
    } else {
        const RenderTarget& target = device.renderTargets[index];
        const auto width = static_cast<float>(target.width);
        const auto height = static_cast<float>(target.height);
        device.currentTargetId = firstRenderTargetId + index;
        device.activeViewport = {.width = width, .height = height};
        device.activeScissor = {.width = target.width, .height = target.height};
        Build2DProjection(device.batch2D.projection2D, width, height);
    }
    BuildViewportMatrix(device.viewportMatrix, device.activeViewport);
}

GpuTarget* CurrentTarget(const RenderDevice& device) {
    if (device.gpu == nullptr) {
        return nullptr;
    }
    const int index = RenderTargetIndex(device.currentTargetId);
    return index < 0 ? device.screen.get() : device.renderTargets[index].target.get();
}

void SetRenderTargetSize(RenderDevice& device, int id, int size) {
    SetRenderTargetSizeWH(device, id, size, size);
}

void SetRenderTargetSizeWH(RenderDevice& device, int id, int width, int height) {
    const int index = RenderTargetIndex(id);
    if (index >= 0) {
        RenderTarget& target = device.renderTargets[index];
        target.size = target.width = width;
        target.height = height;
        device.targetSizesSet = true;
    }
}

int CurrentTargetWidth(const RenderDevice& device) {
    const int index = RenderTargetIndex(device.currentTargetId);
    return index < 0 ? device.screenWidth : device.renderTargets[index].width;
}

int CurrentTargetHeight(const RenderDevice& device) {
    const int index = RenderTargetIndex(device.currentTargetId);
    return index < 0 ? device.screenHeight : device.renderTargets[index].height;
}

bool IsTargetScreen(const RenderDevice& device) {
    return device.currentTargetId == screenTargetId;
}

void SetScreenTarget(RenderDevice& device) {
    SelectRenderTarget(device, screenTargetId);
}

int RenderTargetTextureIndex(int id) {
    const int index = RenderTargetIndex(id);
    return index < 0 ? -1 : -index - 1;
}

std::shared_ptr<const GpuTexture> RenderTargetTexture(const RenderDevice& device,
                                                      int textureIndex) {
    const int index = -(textureIndex + 1);
    const bool exists =
        index >= 0 && index < renderTargetLimit && device.renderTargets[index].target != nullptr;
    return exists ? device.renderTargets[index].target->color : nullptr;
}
