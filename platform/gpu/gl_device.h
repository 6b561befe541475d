#pragma once

// The GPU device over OpenGL. OpenGL keeps the order of all calls and the data that it still needs,
// so only pushed data has to wait for the GPU.

#include "platform/gpu/depth_copy.h"
#include "platform/gpu/frame_data.h"
#include "platform/gpu/gl_pipelines.h"
#include "platform/gpu/picture_levels.h"

struct GlFrame {
    FrameData pushed;
    GLsync done = nullptr; // null: the frame isn't under way
};

class GlDevice : public GpuDevice, public DepthCopier, public LevelMaker, public TextureFilterer {
public:
    explicit GlDevice(std::shared_ptr<GlContext> context);
    GlDevice(const GlDevice&) = delete;
    GlDevice& operator=(const GlDevice&) = delete;
    ~GlDevice() override;

    // Once, before all else. False: the error says why.
    bool Start(std::string& error);

    std::unique_ptr<GpuBuffer> CreateBuffer(std::span<const std::byte> data) override;
    std::unique_ptr<GpuTexture> CreateTexture(int width, int height, int levels) override;
    std::unique_ptr<GpuTarget> CreateTarget(int width, int height) override;
    std::unique_ptr<GpuShader> CreateShader(std::span<const uint32_t> spirv) override;
    std::unique_ptr<GpuSwapChain> CreateSwapChain(const GpuWindow& window) override;
    const GpuPipeline* FindPipeline(const GpuPipelineState& state) override;
    bool UpdateBuffer(GpuBuffer& buffer, uint32_t offset, std::span<const std::byte> data) override;
    bool UpdateTexture(GpuTexture& texture, int level, const GpuRect& area,
                       std::span<const uint8_t> pixels) override;
    std::optional<std::vector<uint8_t>> ReadTexture(const GpuTexture& texture, int level) override;
    GpuSlice PushData(std::span<const std::byte> data) override;
    void Clear(GpuTarget& target, const GpuClear& values) override;
    void Draw(const GpuDraw& draw) override;
    GpuStatus EndFrame() override;
    GpuStatus Present(GpuSwapChain& swapChain, const GpuTexture& picture) override;
    bool CopyDepthWithin(const GpuTarget& from, GpuTarget& to, const DepthCopy& copy) override;
    std::shared_ptr<const GpuTexture> CopyWithLevels(const GpuTexture& picture) override;
    bool FilterLast(GpuFilter filter) override { return context->filters.FilterLast(filter); }

    const std::shared_ptr<GlContext>& Context() const { return context; }

private:
    void OpenForDrawing(const GlTarget& target);
    void BindStages(const GpuDraw& draw);
    void BindVertices(const GpuDraw& draw, const GlPipeline& pipeline);
    bool SetArea(const GpuDraw& draw);

    std::shared_ptr<GlContext> context;
    bool isSoftware = false;           // which doesn't wait for displays
    std::array<GLuint, 18> samplers{}; // by SamplerIndex
    std::unique_ptr<GlPipelines> pipelines;
    std::unique_ptr<GlBuffer> zeros;       // constants that nobody gave
    std::unique_ptr<GlTexture> blackPixel; // textures that nobody gave
    std::vector<GlFrame> frames;           // two
    size_t frameIndex = 0;
    size_t uploaded = 0;     // bytes of textures, since the driver was last waited for
    GLuint shownPicture = 0; // a framebuffer from which windows get their pictures
};

std::unique_ptr<GpuDevice> CreateGlDevice(const GpuOptions& options, std::string& error);
