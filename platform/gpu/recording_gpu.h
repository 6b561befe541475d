#pragma once

// A GPU device that draws nothing and notes the calls, for testing engine code without a GPU.
//
//     RecordingGpuDevice gpu;
//     DrawSomething(gpu);
//     EXPECT_EQ(gpu.calls[0].draw.count, 3);
//     EXPECT_EQ(RecordedState(gpu.calls[0].draw).cull, GpuCull::Back);

#include "platform/gpu/gpu.h"

enum class GpuCallKind { Clear, Draw, UpdateBuffer, UpdateTexture, ReadTexture, EndFrame, Present };

// The fields that belong to the kind are set.
struct GpuCall {
    GpuCallKind kind = GpuCallKind::Draw;
    GpuDraw draw;
    const GpuTarget* target = nullptr; // Clear
    GpuClear clear;
    const GpuBuffer* buffer = nullptr;
    const GpuTexture* texture = nullptr; // also the picture of Present
    int level = 0;
    GpuRect area;
};

struct RecordedBuffer : GpuBuffer {
    std::vector<std::byte> bytes;
};

struct RecordedTexture : GpuTexture {
    std::vector<std::vector<uint8_t>> pixels; // by level
};

struct RecordedShader : GpuShader {
    std::vector<uint32_t> spirv;
};

struct RecordedPipeline : GpuPipeline {
    GpuPipelineState state;
};

struct RecordedSwapChain : GpuSwapChain {
    GpuWindow window;
};

class RecordingGpuDevice : public GpuDevice {
public:
    RecordingGpuDevice();

    std::vector<GpuCall> calls;
    std::vector<std::unique_ptr<GpuBuffer>> pushed; // kept, so that noted draws can be looked at
    GpuStatus status = GpuStatus::Ok;               // what the ends of frames report

    std::unique_ptr<GpuBuffer> CreateBuffer(std::span<const std::byte> data) override;
    std::unique_ptr<GpuTexture> CreateTexture(int width, int height, int levels = 1) override;
    std::unique_ptr<GpuTarget> CreateTarget(int width, int height) override;
    std::unique_ptr<GpuShader> CreateShader(std::span<const uint32_t> spirv) override;
    std::unique_ptr<GpuSwapChain> CreateSwapChain(const GpuWindow& window) override;
    const GpuPipeline* FindPipeline(const GpuPipelineState& state) override;
    bool UpdateBuffer(GpuBuffer& buffer, uint32_t offset, std::span<const std::byte> data) override;
    bool UpdateTexture(GpuTexture& texture, int level, const GpuRect& area,
                       std::span<const uint8_t> pixels) override;
    std::optional<std::vector<uint8_t>> ReadTexture(const GpuTexture& texture,
                                                    int level = 0) override;
    GpuSlice PushData(std::span<const std::byte> data) override;
    void Clear(GpuTarget& target, const GpuClear& values) override;
    void Draw(const GpuDraw& draw) override;
    GpuStatus EndFrame() override;
    GpuStatus Present(GpuSwapChain& swapChain, const GpuTexture& picture) override;

private:
    std::vector<std::unique_ptr<RecordedPipeline>> pipelines;
};

// What a noted draw was given: the state of its pipeline, and the bytes from a slice's place on.
const GpuPipelineState& RecordedState(const GpuDraw& draw);
std::span<const std::byte> RecordedBytes(const GpuSlice& slice);
