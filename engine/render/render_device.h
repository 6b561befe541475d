#pragma once

// The device that everything is drawn with. Callers set state (matrices, textures, render states,
// the current vertex buffer) and then draw; the state holds until it is set again.
//
//     RenderDevice device;
//     device.options = {.programFolder = folders.program, .cacheFolder = folders.cache};
//     SetDeviceWindow(device, window);
//     if (!CreateOrResizeDevice(device, width, height)) {
//         show(device.error);
//     }
//     for every frame:
//         BeginFrame(device);
//         ClearTarget(device, 0, 0, 0, 1);
//         SetCurrentVertexBuffer(device, buffer.get());
//         DrawVertexBuffer(device);
//         SetScreenTarget(device);
//         PresentFrame(device);
//
// What draws with which GPU stands behind GpuDevice (platform/gpu); nothing here or above knows. A
// test can set device.gpu to a RecordingGpuDevice before the device is created.
//
// One thread uses the device. Others may fill buffers and compile effects.

#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/image/image_buffer.h"
#include "engine/math/vectors.h"
#include "engine/render/batch_2d.h"
#include "engine/render/device_effects.h"
#include "engine/render/device_matrices.h"
#include "engine/render/draw_selection.h"
#include "engine/render/light_projection.h"
#include "engine/render/lightmap_atlas.h"
#include "engine/render/lights.h"
#include "engine/render/render_states.h"
#include "engine/render/render_targets.h"
#include "engine/render/textures.h"
#include "engine/render/vertex_buffer.h"
#include "platform/files/log_file.h"
#include "platform/gpu/gpu.h"

// Set before the device is created.
struct RenderDeviceOptions {
    std::string programFolder;  // holds the built-in effects' sources
    std::string cacheFolder;    // keeps compiled shaders and pipelines; empty: nothing is kept
    std::string logFolder = {}; // gets the render log; empty: there is none
    GpuOptions gpu = {};
    // Gets what went wrong with effects and the GPU: one message at a time, on any thread.
    std::function<void(std::string_view)> onMessage = {};
};

// Since BeginFrame.
struct FrameStatistics {
    int vertices = 0;
    int trianglesDrawn = 0;
    int trianglesAllocated = 0;
    int draws = 0;
};

// Effects by their source, for buffers that share them; see SetEffectSource. Any thread.
struct EffectSources {
    std::mutex lock;
    std::map<std::string, std::weak_ptr<EffectObject>, std::less<>> effects;
};

// Scripts can draw for ever in one frame, a thousand times faster than the GPU. Parts keep it close
// behind. Usual frames have one: it may be as long as the last frame, if that was quick.
constexpr int firstPartDraws = 1024;
constexpr int nextPartDraws = 256;

struct RenderDevice {
    RenderDevice();
    RenderDevice(const RenderDevice&) = delete;
    RenderDevice& operator=(const RenderDevice&) = delete;
    ~RenderDevice();

    RenderDeviceOptions options;
    std::string error; // why the device could not be created
    std::optional<LogFile> renderLog;
    bool renderLogEnabled = false;
    std::mutex messageLock;

    // The GPU and the window.
    bool created = false;
    std::unique_ptr<GpuDevice> gpu;
    std::unique_ptr<GpuSwapChain> swapChain; // null: there is no window
    GpuWindow window;
    GpuStatus status = GpuStatus::Ok; // of the last frame
    uint64_t frameNumber = 1;
    // The GPU gets long frames in parts. What was uploaded for one part alone is gone in the next.
    uint64_t partNumber = 1;
    int64_t drawsInFrame = 0;                 // in a batch each quad counts
    int64_t drawsToNextPart = firstPartDraws; // from the frame's start

    // The screen, which is shown when a frame is presented, and the other targets.
    int screenWidth = 1024;
    int screenHeight = 768;
    std::unique_ptr<GpuTarget> screen; // null: the window has no area
    std::array<RenderTarget, renderTargetLimit> renderTargets;
    int currentTargetId = screenTargetId;
    bool renderTargetsEnabled = false;
    int renderTargetCount = 0;
    int defaultTargetSize = 256;
    bool targetSizesSet = false;

    // Render states.
    std::array<int, 256> renderStateCache;
    DrawStates drawStates;
    int bumpTextureOffset = 0;
    int displaceTextureOffset = 0;
    int horizonTextureOffset = 0;
    bool lightingEnabled = false;
    bool specularEnabled = false;
    int multiTextureModeA = 0;
    int multiTextureModeB = 0;
    bool alphaTestEnabled = false;
    float alphaReference = 0; // 0 to 1

    // Matrices, as callers gave them.
    Mat4 viewMatrix;
    Mat4 worldMatrix;
    Mat4 projectionMatrix;
    Mat4 reflectionMatrix; // behind every world matrix
    Mat4 viewportMatrix;   // from the projection's -1 to 1 to pixels
    // The same as effects get them.
    Mat4 effectView;
    Mat4 effectWorld;
    Mat4 effectProjection;
    Mat4 effectViewProjection;    // see EffectViewProjection
    Vec3 effectCentre;            // and EffectCentre
    uint32_t matricesVersion = 0; // counts changes of effectView and effectProjection
    uint32_t viewProjectionVersion = 0;
    // Of the last views at map coordinates, see TellEyeOfView.
    struct ToldEye {
        Mat4 view;
        std::array<double, 3> eye;
    };
    std::array<ToldEye, 4> toldEyes = {};
    size_t nextToldEye = 0;
    int projectionWidth = -1;
    int projectionHeight = -1;
    float projectionDistance = 768; // pixels from the eye to the screen
    // Of an eye in a headset: how far it sees to the left, to the right, up and down at depth 1.
    // Views of the screen's size are drawn with it.
    std::optional<std::array<float, 4>> eyeFrustum;
    float nearPlane = 0.1f;
    float farPlane = 3000;
    float deviceFarPlane = 3000; // when the device was created, or last changed its size

    // Pixels: the screen's viewport, and that of the current target.
    GpuViewport viewport;
    GpuRect scissor;
    GpuViewport activeViewport;
    GpuRect activeScissor;
    ScreenRect clipRect;      // the last viewport
    float viewportMargin = 0; // added at both sides of the screen's viewport

    // What is drawn, and with what.
    DrawSelection selection;
    int textureBase = 0; // added to the texture numbers of draw ranges
    // The current tables, never null.
    std::shared_ptr<TextureManager> textures = std::make_shared<TextureManager>();
    std::shared_ptr<TextureManager> lightmaps = std::make_shared<TextureManager>();
    std::vector<std::weak_ptr<TextureManager>> formerTables; // that were current once
    uint64_t textureOpacityVersion = 0;                      // the last one that a texture got
    std::array<DeviceLight, deviceLightCount> lights;
    std::vector<int> activeLights; // numbers of the active ones, in ascending order
    int lightCount = 0;            // slots in use, kept by scenes
    Vec3 ambientColor;

    // Shares of other files.
    Batch2D batch2D;
    LightmapAtlas lightmapAtlas;
    LightProjection lightProjection;
    DeviceEffects deviceEffects;

    // Effects.
    EffectSources effectSources;
    bool autoCloneShaders = false; // buffers with the same effect source share the effect

    FrameStatistics statistics;
    float frameRate = 0;
    double lastPresentSeconds = 0;
    std::vector<std::shared_ptr<VertexBuffer>>
        frameTempBuffers;               // let go when the next frame begins
    std::vector<VertexBuffer*> buffers; // all that have this device
};

void SetDeviceWindow(RenderDevice& device, const GpuWindow& window);

// Creates the device, or follows the window's size. False: device.error says why, such as that
// there is no GPU to draw with. A window without area is fine; nothing is drawn then.
[[nodiscard]] bool CreateOrResizeDevice(RenderDevice& device, int width, int height);

void BeginFrame(RenderDevice& device);
// Shows the screen's picture and returns the frame rate. When the GPU was lost, device.status says
// so and CreateOrResizeDevice brings everything back, apart from what was drawn into targets.
float PresentFrame(RenderDevice& device);
float FrameRate(double frameSeconds);

// The current target.
void ClearTarget(RenderDevice& device, float r, float g, float b, float a);
void ClearTargetBlack(RenderDevice& device); // with alpha 0
void ClearDepth(RenderDevice& device);
void ClearStencil(RenderDevice& device);

// The screen's picture. False: there is none.
[[nodiscard]] bool ReadBackBuffer(RenderDevice& device, ImageBuffer& image);

// A line for the render log, while it is on. Any thread.
void WriteRenderLog(RenderDevice& device, std::string_view text);
// Something went wrong: for the log and whoever set options.onMessage. Any thread.
void ReportMessage(RenderDevice& device, const std::string& text);

// Lets go of all that the device holds, and takes the buffers' effects away. It can be created
// again.
void ShutdownDevice(RenderDevice& device);
