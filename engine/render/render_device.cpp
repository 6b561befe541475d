#include "engine/render/render_device.h"

#include <algorithm>
#include <set>

#include "engine/render/lost_gpus.h"
#include "engine/render/quad_states.h"
#include "platform/files/path_names.h"
#include "platform/system/machine.h"

namespace {

constexpr int largestTarget = 8192;

int lostGpus = 0;

bool CreateGpu(RenderDevice& device) {
    GpuOptions options = device.options.gpu;
    if (options.pipelineCacheFile.empty() && !device.options.cacheFolder.empty()) {
        options.pipelineCacheFile = JoinPath(device.options.cacheFolder, "pipelines");
    }
    if (!options.onMessage && device.options.onMessage) {
        options.onMessage = [&device](std::string_view text) {
            const std::lock_guard lock(device.messageLock);
            device.options.onMessage(text);
        };
    }
    device.gpu = CreateGpuDevice(options, device.error);
    return device.gpu != nullptr;
}

void OpenWindow(RenderDevice& device) {
    if (device.window.connection != nullptr) {
        device.swapChain = device.gpu->CreateSwapChain(device.window);
    }
}

void CreateRenderTargets(RenderDevice& device) {
    if (!device.targetSizesSet) {
        for (int i = 0; i < renderTargetLimit; i++) {
            const int size = i == 0 ? device.defaultTargetSize / 2 : device.defaultTargetSize;
            SetRenderTargetSize(device, firstRenderTargetId + i, size);
        }
    }
    const int count = device.renderTargetsEnabled ? device.renderTargetCount : 0;
    for (int i = 0; i < count; i++) {
        const int size = std::min(device.renderTargets[i].size,
                                  GetRenderState(device, cachedMaximumTextureSize));
        if (!CreateRenderTarget(device, i, size, size)) {
            ReportMessage(device, "Render target " + std::to_string(i) + " of " +
                                      std::to_string(size) + " pixels can't be made.");
        }
    }
}

void CreateAll(RenderDevice& device) {
    device.renderStateCache[cachedMaximumTextureSize] =
        std::min(device.gpu->maxTextureSize, largestTarget);
    device.renderStateCache[87] = device.renderStateCache[106] = 1;
    OpenWindow(device);
    CreateRenderTargets(device);
    SetRenderState(device, renderCull, cullBack);
    CreateDeviceEffects(device);
    CreateBatch2D(device);
    CreateLightProjection(device);
    device.lastPresentSeconds = ClockSeconds();
}

// Effects that several buffers share are built once.
void RestoreEffects(RenderDevice& device) {
    std::set<EffectObject*> restored;
    for (const VertexBuffer* buffer : device.buffers) {
        EffectFailure failure;
        if (buffer->effect != nullptr && restored.insert(buffer->effect.get()).second &&
            !RebuildEffectShaders(*buffer->effect, *device.gpu, device.options.cacheFolder,
                                  failure)) {
            buffer->effect->passes.clear();
            ReportMessage(device, "An effect is lost. " + failure.text);
        }
    }
}

// A new GPU device in place of a lost one, with all that the old one had.
bool RestoreDevice(RenderDevice& device) {
    lostGpus++;
    device.screen = nullptr;
    device.swapChain = nullptr;
    for (VertexBuffer* buffer : device.buffers) {
        DropUploads(*buffer);
    }
    if (!CreateGpu(device)) {
        return false;
    }
    device.status = GpuStatus::Ok;
    OpenWindow(device);
    for (int i = 0; i < renderTargetLimit; i++) {
        const RenderTarget& target = device.renderTargets[i];
        if (target.target != nullptr &&
            !CreateRenderTarget(device, i, target.width, target.height)) {
            ReleaseRenderTarget(device, i);
        }
    }
    RestoreEffects(device);
    RestoreTextures(device);
    return true;
}

// Stencil, too.
void ClearAll(RenderDevice& device, const std::array<float, 4>& color) {
    FinishScopedQuads(device);
    if (GpuTarget* target = CurrentTarget(device)) {
        device.gpu->Clear(*target, {.color = color, .depth = 1, .stencil = uint8_t{0}});
    }
}

} // namespace

int LostGpus() {
    return lostGpus;
}

RenderDevice::RenderDevice() {
    ClearRenderStateCache(*this);
    ResetDeviceDefaults(*this);
}

RenderDevice::~RenderDevice() {
    ShutdownDevice(*this);
    for (VertexBuffer* buffer : buffers) {
        buffer->device = nullptr;
    }
}

void SetDeviceWindow(RenderDevice& device, const GpuWindow& window) {
    device.window = window;
}

bool CreateOrResizeDevice(RenderDevice& device, int width, int height) {
    if (!device.created) {
        if (!device.renderLog && !device.options.logFolder.empty()) {
            device.renderLog.emplace(JoinPath(device.options.logFolder, "vornak_log.txt"));
        }
        if (device.gpu == nullptr && !CreateGpu(device)) {
            return false;
        }
        device.created = true;
        CreateAll(device);
    } else if (device.status == GpuStatus::DeviceLost && !RestoreDevice(device)) {
        return false;
    }
    if (width <= 0 || height <= 0) {
        device.screen = nullptr;
        return true;
    }
    if (device.screen == nullptr || width != device.screenWidth || height != device.screenHeight) {
        device.screenWidth = width;
        device.screenHeight = height;
        device.screen = device.gpu->CreateTarget(width, height);
        device.deviceFarPlane = device.farPlane;
    }
    if (device.screen == nullptr) {
        device.error = "There is not enough memory for a picture of this size.";
        return false;
    }
    ResetViewport(device);
    return true;
}

void BeginFrame(RenderDevice& device) {
    device.statistics = {};
    device.frameTempBuffers.clear();
    SetRenderState(device, renderDepth, depthLessOrEqual);
}

float PresentFrame(RenderDevice& device) {
    if (device.gpu == nullptr) {
        return 0;
    }
    Flush2DBatch(device);
    const bool isShown = device.screen != nullptr && device.swapChain != nullptr;
    device.status = isShown ? device.gpu->Present(*device.swapChain, *device.screen->color)
                            : device.gpu->EndFrame();
    device.frameNumber++;
    device.partNumber++;
    const double now = ClockSeconds();
    const double seconds = now - device.lastPresentSeconds;
    constexpr double quick = 0.1;
    const int64_t likelyDraws = seconds < quick ? device.drawsInFrame * 5 / 4 : 0;
    device.drawsToNextPart = std::max<int64_t>(firstPartDraws, likelyDraws);
    device.drawsInFrame = 0;
    device.frameRate = FrameRate(seconds);
    device.lastPresentSeconds = now;
    return device.frameRate;
}

float FrameRate(double frameSeconds) {
    return static_cast<float>(1 / std::max(frameSeconds, 1e-6));
}

void ClearTarget(RenderDevice& device, float r, float g, float b, float a) {
    ClearAll(device, {r, g, b, a});
}

void ClearTargetBlack(RenderDevice& device) {
    ClearAll(device, {0, 0, 0, 0});
}

void ClearDepth(RenderDevice& device) {
    FinishScopedQuads(device);
    if (GpuTarget* target = CurrentTarget(device)) {
        device.gpu->Clear(*target, {.depth = 1});
    }
}

void ClearStencil(RenderDevice& device) {
    FinishScopedQuads(device);
    if (GpuTarget* target = CurrentTarget(device)) {
        device.gpu->Clear(*target, {.stencil = uint8_t{0}});
    }
}

bool ReadBackBuffer(RenderDevice& device, ImageBuffer& image) {
    return ReadTarget(device, device.screen.get(), image);
}

void WriteRenderLog(RenderDevice& device, std::string_view text) {
    if (device.renderLogEnabled && device.renderLog) {
        device.renderLog->Write(text);
    }
}

void ReportMessage(RenderDevice& device, const std::string& text) {
    WriteRenderLog(device, text);
    if (device.options.onMessage) {
        const std::lock_guard lock(device.messageLock);
        device.options.onMessage(text);
    }
}

void ShutdownDevice(RenderDevice& device) {
    if (device.gpu == nullptr) {
        return;
    }
    FreeLightmapTiles(device);
    device.frameTempBuffers.clear();
    device.batch2D = {};
    device.lightProjection = {};
    device.deviceEffects = {};
    device.textures = std::make_shared<TextureManager>();
    device.lightmaps = std::make_shared<TextureManager>();
    for (RenderTarget& target : device.renderTargets) {
        target.target = nullptr;
    }
    device.screen = nullptr;
    device.swapChain = nullptr;
    for (VertexBuffer* buffer : device.buffers) {
        DropUploads(*buffer);
        buffer->effect = nullptr;
        buffer->textureParams.fill(nullptr);
    }
    device.gpu = nullptr;
    device.created = false;
}
