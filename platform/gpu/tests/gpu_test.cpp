#include "platform/gpu/tests/gpu_test.h"

#include <algorithm>

namespace {

const char* plainVertexText = R"(
    cbuffer constants : register(b0) { float4 offset; };
    void RenderPassVS0(float3 position : POSITION0, float4 color : COLOR0, float2 uv : TEXCOORD0,
                       out float4 place : SV_Position, out float4 outColor : COLOR0,
                       out float2 outUv : TEXCOORD0) {
        place = float4(position, 1) + offset;
        outColor = color;
        outUv = uv;
    })";

const char* plainPixelText = R"(
    cbuffer constants : register(b0) { float4 tint; };
    float4 RenderPassPS0(float4 place : SV_Position, float4 color : COLOR0) : SV_Target {
        return color * tint;
    })";

const char* texturedPixelText = R"(
    Texture2D picture : register(t0);
    SamplerState smp : register(s0);
    float4 RenderPassPS0(float4 place : SV_Position, float4 color : COLOR0,
                         float2 uv : TEXCOORD0) : SV_Target {
        return picture.Sample(smp, uv);
    })";

} // namespace

void GpuTest::SetUp() {
    std::string error;
    gpu = CreateGpuDevice({.openGl = GetParam(),
                           .validation = true,
                           .softwareDriver = true,
                           .onMessage =
                               [this](std::string_view message) {
                                   messages += message;
                                   messages += '\n';
                               }},
                          error);
    ASSERT_NE(gpu, nullptr) << error;
    CompileAll();
}

void GpuTest::CompileAll() {
    plainVertex = Compile(ShaderStage::Vertex, plainVertexText);
    plainPixel = Compile(ShaderStage::Pixel, plainPixelText);
    texturedPixel = Compile(ShaderStage::Pixel, texturedPixelText);
}

void GpuTest::TearDown() {
    gpu.reset();
    plainVertex.reset();
    plainPixel.reset();
    texturedPixel.reset();
    EXPECT_EQ(messages, "");
}

std::unique_ptr<GpuShader> GpuTest::Compile(ShaderStage stage, const std::string& text) {
    const CompiledHlsl compiled = CompileHlsl(
        {stage, text, stage == ShaderStage::Vertex ? "RenderPassVS0" : "RenderPassPS0"});
    EXPECT_EQ(compiled.messages, "");
    return gpu->CreateShader(compiled.spirv);
}

GpuPipelineState GpuTest::PlainState() {
    GpuPipelineState state;
    state.vertexShader = plainVertex.get();
    state.pixelShader = plainPixel.get();
    state.vertexElements = {{.location = VertexSemanticLocation("POSITION0"),
                             .format = GpuVertexFormat::Float3,
                             .offset = 0},
                            {.location = VertexSemanticLocation("COLOR0"),
                             .format = GpuVertexFormat::Color,
                             .offset = 12},
                            {.location = VertexSemanticLocation("TEXCOORD0"),
                             .format = GpuVertexFormat::Float2,
                             .offset = 16}};
    state.vertexStrides = {sizeof(TestVertex), 0};
    return state;
}

GpuDraw GpuTest::PlainDraw(GpuTarget& target, const GpuPipelineState& state,
                           std::span<const TestVertex> vertices) {
    GpuDraw draw;
    draw.target = &target;
    draw.pipeline = gpu->FindPipeline(state);
    draw.pixel.constants = Push(std::array<float, 4>{1, 1, 1, 1});
    draw.vertices[0] = Push(vertices);
    draw.count = static_cast<uint32_t>(vertices.size());
    return draw;
}

Pixel GpuTest::At(const GpuTexture& texture, int x, int y, int level) {
    const std::optional<std::vector<uint8_t>> pixels = gpu->ReadTexture(texture, level);
    if (!pixels) {
        ADD_FAILURE() << "the texture can't be read";
        return {};
    }
    const size_t place = 4 * (size_t{1} * y * std::max(texture.width >> level, 1) + x);
    return {pixels->at(place), pixels->at(place + 1), pixels->at(place + 2), pixels->at(place + 3)};
}

std::vector<TestVertex> Rectangle(float left, float top, float right, float bottom, float depth,
                                  std::array<uint8_t, 4> color) {
    const TestVertex topLeft{{left, top, depth}, color, {0, 0}};
    const TestVertex topRight{{right, top, depth}, color, {1, 0}};
    const TestVertex bottomRight{{right, bottom, depth}, color, {1, 1}};
    const TestVertex bottomLeft{{left, bottom, depth}, color, {0, 1}};
    return {topLeft, topRight, bottomRight, topLeft, bottomRight, bottomLeft};
}

std::vector<TestVertex> TurnedOver(std::vector<TestVertex> vertices) {
    std::reverse(vertices.begin(), vertices.end());
    return vertices;
}

std::vector<uint8_t> FilledPixels(int count, std::array<uint8_t, 4> color) {
    std::vector<uint8_t> pixels;
    for (int i = 0; i < count; i++) {
        pixels.insert(pixels.end(), color.begin(), color.end());
    }
    return pixels;
}
