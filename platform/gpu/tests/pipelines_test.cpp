#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "platform/gpu/tests/gpu_test.h"

namespace {

constexpr std::array<uint8_t, 4> red{255, 0, 0, 255};
constexpr std::array<uint8_t, 4> green{0, 255, 0, 255};

const Pixel redPixel{255, 0, 0, 255};
const Pixel noPixel{0, 0, 0, 0};

class Pipelines : public GpuTest {};

} // namespace

INSTANTIATE_TEST_SUITE_P(Gpu, Pipelines, ::testing::Bool(), BackEndName);

TEST_P(Pipelines, FoundByTheWholeState) {
    const GpuPipelineState plain = PlainState();
    const GpuPipeline* first = gpu->FindPipeline(plain);
    EXPECT_EQ(gpu->FindPipeline(PlainState()), first);
    std::vector<GpuPipelineState> others(6, plain);
    others[0].stencilBack.fail = GpuStencilOperation::Invert;
    others[1].depthBiasSlope = -0.3f;
    others[2].vertexElements[1].offset = 0;
    others[3].colorWriteMask = 7;
    others[4].topology = GpuTopology::Lines;
    others[5].pixelShader = texturedPixel.get();
    for (const GpuPipelineState& other : others) {
        EXPECT_NE(gpu->FindPipeline(other), first);
    }
}

// Shaders come and go while an effect is being written. A new one may stand at an old one's
// address.
TEST_P(Pipelines, NewShaderNeverGetsAnOldOnesPipeline) {
    const auto target = gpu->CreateTarget(1, 1);
    for (int i = 0; i < 10; i++) {
        const auto shader =
            Compile(ShaderStage::Pixel, "float4 RenderPassPS0() : SV_Target { return float4(" +
                                            std::to_string(i) + " / 255.0, 0, 0, 1); }");
        GpuPipelineState state = PlainState();
        state.pixelShader = shader.get();
        gpu->Draw(PlainDraw(*target, state, Rectangle(-1, 1, 1, -1)));
        EXPECT_EQ(At(*target->color, 0, 0), (Pixel{i, 0, 0, 255}));
    }
}

TEST_P(Pipelines, TwoStreamsAndMissingInputs) {
    const auto target = gpu->CreateTarget(2, 1);
    GpuPipelineState state = PlainState();
    state.vertexElements[1].stream = 1;
    state.vertexElements[1].offset = 4;
    state.vertexStrides[1] = 8;
    GpuDraw draw = PlainDraw(*target, state, Rectangle(-1, 1, 1, -1, 0, green));
    draw.vertices[1] = Push(FilledPixels(12, red));
    gpu->Draw(draw);
    EXPECT_EQ(*gpu->ReadTexture(*target->color), FilledPixels(2, red));

    // Without the stream there is nothing to draw with.
    gpu->Clear(*target, {.color = {{0, 0, 0, 0}}});
    draw.vertices[1] = {};
    gpu->Draw(draw);
    EXPECT_EQ(*gpu->ReadTexture(*target->color), FilledPixels(2, {0, 0, 0, 0}));

    // A format without colour: the shader sees 0.
    gpu->Clear(*target, {.color = {{1, 1, 1, 1}}});
    state.vertexElements.erase(state.vertexElements.begin() + 1);
    gpu->Draw(PlainDraw(*target, state, Rectangle(-1, 1, 1, -1, 0, green)));
    EXPECT_EQ(*gpu->ReadTexture(*target->color), FilledPixels(2, {0, 0, 0, 0}));
}

TEST_P(Pipelines, PixelShaderThatReadsWhatNobodyWritesIsRefused) {
    const auto shader = Compile(ShaderStage::Pixel, R"(
        float4 RenderPassPS0(float4 place : SV_Position, float4 a : COLOR0, float2 b : TEXCOORD0,
                             float4 c : TEXCOORD1) : SV_Target { return a + b.xyxy + c; })");
    GpuPipelineState state = PlainState();
    state.pixelShader = shader.get();
    EXPECT_EQ(gpu->FindPipeline(state), nullptr);
    EXPECT_THAT(messages, ::testing::HasSubstr("RenderPassPS0"));
    messages.clear();
}

TEST_P(Pipelines, LinesAndWireframe) {
    const auto target = gpu->CreateTarget(8, 8);
    GpuPipelineState lines = PlainState();
    lines.topology = GpuTopology::Lines;
    // Through the centres of row 2 (y = 1 - 2.5 / 4), from column 1 up to column 6.
    const std::vector<TestVertex> line = {{{-0.625f, 0.375f, 0}, red, {}},
                                          {{0.625f, 0.375f, 0}, red, {}}};
    gpu->Draw(PlainDraw(*target, lines, line));
    for (int x = 0; x < 8; x++) {
        EXPECT_EQ(At(*target->color, x, 2), x >= 1 && x < 6 ? redPixel : noPixel) << x;
    }
    EXPECT_EQ(At(*target->color, 3, 1), noPixel);
    EXPECT_EQ(At(*target->color, 3, 3), noPixel);

    GpuPipelineState wireframe = PlainState();
    wireframe.wireframe = true;
    gpu->Clear(*target, {.color = {{0, 0, 0, 0}}});
    gpu->Draw(PlainDraw(*target, wireframe, Rectangle(-0.875f, 0.875f, 0.875f, -0.875f, 0, red)));
    EXPECT_EQ(At(*target->color, 3, 0), redPixel);
    EXPECT_EQ(At(*target->color, 3, 3), redPixel); // the diagonal
    EXPECT_EQ(At(*target->color, 5, 2), noPixel);
}

TEST_P(Pipelines, IndicesBehindTheEndDrawNothing) {
    const auto target = gpu->CreateTarget(1, 1);
    const std::vector<uint32_t> indices = {0, 1, 2, 3, 4, 5};
    const auto buffer = gpu->CreateBuffer(std::as_bytes(std::span(indices)));
    GpuDraw draw = PlainDraw(*target, PlainState(), Rectangle(-1, 1, 1, -1, 0, red));
    draw.indices = {buffer.get()};
    draw.count = 7;
    gpu->Draw(draw);
    draw.first = 4294967295;
    draw.count = 6;
    gpu->Draw(draw);
    EXPECT_EQ(At(*target->color, 0, 0), noPixel);
    draw.first = 0;
    gpu->Draw(draw);
    EXPECT_EQ(At(*target->color, 0, 0), redPixel);
}

// The cache file is made, read again, and harmless when it is damaged.
TEST_P(Pipelines, CacheOnDisk) {
    if (GetParam()) {
        GTEST_SKIP() << "Drivers of OpenGL have caches of their own";
    }
    const std::string folder = ::testing::TempDir() + "gpu_pipelines_test";
    std::filesystem::remove_all(folder);
    std::filesystem::create_directories(folder);
    const GpuOptions options{.validation = true,
                             .softwareDriver = true,
                             .pipelineCacheFile = folder + "/pipelines",
                             .onMessage = [this](std::string_view text) { messages += text; }};
    std::string error;
    for (int run = 0; run < 3; run++) {
        plainVertex.reset();
        plainPixel.reset();
        gpu = CreateGpuDevice(options, error);
        ASSERT_NE(gpu, nullptr) << error;
        CompileAll();
        EXPECT_NE(gpu->FindPipeline(PlainState()), nullptr);
        gpu.reset();
        EXPECT_GT(std::filesystem::file_size(options.pipelineCacheFile), 8);
        if (run == 1) {
            std::fstream file(options.pipelineCacheFile,
                              std::ios::binary | std::ios::in | std::ios::out);
            file.seekp(20);
            file.put('x');
        }
    }
    std::filesystem::remove_all(folder);
}
