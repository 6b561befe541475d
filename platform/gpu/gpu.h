#pragma once

// Drawing with the GPU. Make buffers, textures, targets and shaders, then draw. Every draw names
// all that it uses, so nothing is left over from the draw before:
//
//     std::string error;
//     std::unique_ptr<GpuDevice> gpu = CreateGpuDevice({}, error); // null: error says why
//     std::unique_ptr<GpuTarget> target = gpu->CreateTarget(640, 480);
//     gpu->Clear(*target, {.color = {{0, 0, 0, 1}}, .depth = 1});
//     GpuDraw draw;
//     draw.target = target.get();
//     draw.pipeline = gpu->FindPipeline(state);
//     draw.vertex.constants = gpu->PushData(std::as_bytes(std::span(constants)));
//     draw.vertices[0] = {vertexBuffer.get()};
//     draw.count = 3;
//     gpu->Draw(draw);
//     GpuStatus status = gpu->Present(*swapChain, *target->color); // or EndFrame, without a window
//
// Clip space has y up and depth 0 (near) to 1. Row 0 of a picture is its top, and a texture's v =
// 0. Faces are front faces when their corners run clockwise on the screen.
//
// Objects can be let go at any time, even before their device: they stay until the GPU is done with
// them. One thread uses a device; only CreateShader may run on others at the same time.

#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

constexpr int gpuTextureCount = 16;         // textures that a stage can use, t0 to t15
constexpr int gpuConstantBytes = 32 * 1024; // constants that a stage can use, in b0

// ---- Objects ----

struct GpuBuffer {
    virtual ~GpuBuffer() = default;
    uint32_t size = 0; // bytes
};

// Pixels of four bytes: R, G, B, A.
struct GpuTexture {
    virtual ~GpuTexture() = default;
    int width = 0;
    int height = 0;
    int levels = 0; // the full size and its smaller versions, each half the one before
};

// A picture to draw into, with depth and stencil. Keeps what was drawn. The picture can be used
// like any texture, except by draws into the same target: for these it counts as no texture.
struct GpuTarget {
    virtual ~GpuTarget() = default;
    std::shared_ptr<GpuTexture> color; // one level
};

struct GpuShader {
    virtual ~GpuShader() = default;
};

struct GpuPipeline {
    virtual ~GpuPipeline() = default;
};

// The connection to a window. Follows its size.
struct GpuSwapChain {
    virtual ~GpuSwapChain() = default;
};

// ---- How to draw: everything that a pipeline is made for ----

enum class GpuTopology : uint8_t { Triangles, Lines };
enum class GpuCull : uint8_t { None, Front, Back };
enum class GpuCompare : uint8_t {
    Never,
    Less,
    Equal,
    LessOrEqual,
    Greater,
    NotEqual,
    GreaterOrEqual,
    Always
};
enum class GpuBlendFactor : uint8_t {
    Zero,
    One,
    SourceColor,
    InverseSourceColor,
    SourceAlpha,
    InverseSourceAlpha,
    TargetAlpha,
    InverseTargetAlpha,
    TargetColor,
    InverseTargetColor
};
enum class GpuStencilOperation : uint8_t {
    Keep,
    Zero,
    Replace, // by the draw's stencilReference
    IncrementClamped,
    DecrementClamped,
    Invert,
    IncrementWrapped,
    DecrementWrapped
};
enum class GpuVertexFormat : uint8_t {
    Float1,
    Float2,
    Float3,
    Float4,
    Color // four bytes R, G, B, A that the shader sees as 0 to 1
};

struct GpuVertexElement {
    int location = 0; // the shader's, see VertexSemanticLocation
    GpuVertexFormat format = GpuVertexFormat::Float3;
    int stream = 0; // which of the draw's vertex buffers: 0 or 1
    int offset = 0; // bytes from the vertex's start

    bool operator==(const GpuVertexElement&) const = default;
};

struct GpuStencilFace {
    GpuStencilOperation fail = GpuStencilOperation::Keep;
    GpuStencilOperation depthFail = GpuStencilOperation::Keep;
    GpuStencilOperation pass = GpuStencilOperation::Keep;
    GpuCompare compare = GpuCompare::Always; // stencilReference compared with the stored value

    bool operator==(const GpuStencilFace&) const = default;
};

struct GpuPipelineState {
    const GpuShader* vertexShader = nullptr;
    const GpuShader* pixelShader = nullptr;
    // Inputs of the vertex shader that no element feeds read 0.
    std::vector<GpuVertexElement> vertexElements;
    std::array<int, 2> vertexStrides{}; // bytes from one vertex to the next, by stream
    GpuTopology topology = GpuTopology::Triangles;
    GpuCull cull = GpuCull::None;
    bool wireframe = false;

    // Result = source * sourceFactor + target * targetFactor.
    bool blend = false;
    GpuBlendFactor sourceColor = GpuBlendFactor::One;
    GpuBlendFactor targetColor = GpuBlendFactor::Zero;
    GpuBlendFactor sourceAlpha = GpuBlendFactor::One;
    GpuBlendFactor targetAlpha = GpuBlendFactor::Zero;
    uint8_t colorWriteMask = 0xF; // 1 red, 2 green, 4 blue, 8 alpha

    bool depthTest = false; // without it there are no depth writes either
    bool depthWrite = false;
    GpuCompare depthCompare = GpuCompare::LessOrEqual;
    float depthBias = 0;      // in the smallest steps of the depth buffer
    float depthBiasSlope = 0; // times the face's steepest depth change from pixel to pixel

    bool stencilTest = false;
    GpuStencilFace stencilFront;
    GpuStencilFace stencilBack;
    uint8_t stencilReadMask = 0xFF;
    uint8_t stencilWriteMask = 0xFF;

    bool operator==(const GpuPipelineState&) const = default;
};

// ---- What to draw ----

enum class GpuFilter : uint8_t { Linear, Nearest }; // within a level and between levels
enum class GpuAddress : uint8_t { Wrap, Clamp, Mirror };

struct GpuSampler {
    GpuFilter filter = GpuFilter::Linear;
    GpuAddress addressU = GpuAddress::Wrap;
    GpuAddress addressV = GpuAddress::Wrap;

    bool operator==(const GpuSampler&) const = default;
};

struct GpuRect {
    int x = 0;
    int y = 0;
    int width = 0;
    int height = 0;

    bool operator==(const GpuRect&) const = default;
};

struct GpuViewport {
    float x = 0;
    float y = 0;
    float width = 0;
    float height = 0;
    float minDepth = 0;
    float maxDepth = 1;

    bool operator==(const GpuViewport&) const = default;
};

// A part of a buffer.
struct GpuSlice {
    const GpuBuffer* buffer = nullptr;
    uint32_t offset = 0;
    uint32_t size = 0; // bytes, which only constants need
};

// What one shader stage reads.
struct GpuStageInput {
    GpuSlice constants; // from PushData, all that the shader declares; none: all 0
    std::array<const GpuTexture*, gpuTextureCount> textures{}; // null: one transparent black pixel
    GpuSampler sampler;                                        // s0, for all textures
};

struct GpuDraw {
    GpuTarget* target = nullptr;
    const GpuPipeline* pipeline = nullptr;
    GpuStageInput vertex;
    GpuStageInput pixel;
    std::array<GpuSlice, 2> vertices; // by stream
    GpuSlice indices;                 // of 32 bits; none: the vertices in their order
    uint32_t first = 0;               // index, or vertex when there are no indices
    uint32_t count = 0;
    uint8_t stencilReference = 0;
    std::optional<GpuViewport> viewport; // none: the whole target
    std::optional<GpuRect> scissor;      // none: the whole target
};

struct GpuClear {
    std::optional<std::array<float, 4>> color = std::nullopt;
    std::optional<float> depth = std::nullopt;
    std::optional<uint8_t> stencil = std::nullopt;
};

// ---- The device ----

enum class GpuStatus {
    Ok,
    OutOfMemory, // some of the frame is missing
    DeviceLost   // nothing works any more: let go of the device and make a new one
};

// A window of an X11 server.
struct GpuWindow {
    void* connection = nullptr; // xcb_connection_t
    uint32_t window = 0;
};

struct GpuDevice {
    virtual ~GpuDevice() = default;

    std::string name;       // of the GPU, for logs
    int maxTextureSize = 0; // largest width and height

    // Objects. Null: out of memory, or the device can't do it (a size, a window, broken SPIR-V).
    virtual std::unique_ptr<GpuBuffer> CreateBuffer(std::span<const std::byte> data) = 0;
    virtual std::unique_ptr<GpuTexture> CreateTexture(int width, int height, int levels = 1) = 0;
    virtual std::unique_ptr<GpuTarget> CreateTarget(int width, int height) = 0;
    virtual std::unique_ptr<GpuShader> CreateShader(std::span<const uint32_t> spirv) = 0;
    virtual std::unique_ptr<GpuSwapChain> CreateSwapChain(const GpuWindow& window) = 0;

    // The pipeline for this state, made when it is first asked for. It lives as long as its
    // shaders. Null: the driver refuses it.
    virtual const GpuPipeline* FindPipeline(const GpuPipelineState& state) = 0;

    // Changes a part of an object. Draws recorded before see the old content, later ones the new.
    // False: the part doesn't lie inside the object, or no memory.
    [[nodiscard]] virtual bool UpdateBuffer(GpuBuffer& buffer, uint32_t offset,
                                            std::span<const std::byte> data) = 0;
    [[nodiscard]] virtual bool UpdateTexture(GpuTexture& texture, int level, const GpuRect& area,
                                             std::span<const uint8_t> pixels) = 0;

    // The level's pixels after all that was recorded so far, rows from top to bottom. Waits for the
    // GPU. Nothing: it failed.
    virtual std::optional<std::vector<uint8_t>> ReadTexture(const GpuTexture& texture,
                                                            int level = 0) = 0;

    // Copies data that draws of this frame read: constants, or vertices and indices that change all
    // the time. The place is valid until the frame ends. No buffer in it: no memory.
    virtual GpuSlice PushData(std::span<const std::byte> data) = 0;

    virtual void Clear(GpuTarget& target, const GpuClear& values) = 0;
    virtual void Draw(const GpuDraw& draw) = 0;

    // Hands the frame to the GPU and begins the next one. Waits when two frames are under way.
    // Returns the first failure since the last call.
    [[nodiscard]] virtual GpuStatus EndFrame() = 0;

    // Ends the frame and shows the picture, stretched to the window. Returns at the display's rate.
    // A window that shows nothing (it is minimised, or gone) is no failure.
    [[nodiscard]] virtual GpuStatus Present(GpuSwapChain& swapChain, const GpuTexture& picture) = 0;
};

struct GpuOptions {
    bool openGl = false;         // OpenGL in place of Vulkan
    bool validation = false;     // the driver's calls are checked, slowly, and faults are reported
    bool softwareDriver = false; // for tests: the same pixels on every machine
    // Keeps built pipelines between runs. Empty: nothing is kept. Drivers of OpenGL have their own.
    std::string pipelineCacheFile = {};
    // Gets the faults, on any thread. None: they go to standard error.
    std::function<void(std::string_view)> onMessage = {};
};

// Null: there is no usable GPU, and error says why in a sentence for the user.
std::unique_ptr<GpuDevice> CreateGpuDevice(const GpuOptions& options, std::string& error);
