#include <gtest/gtest.h>

#include "platform/gpu/gpu.h"
#include "platform/shaders/hlsl.h"

namespace {

constexpr const char* vertexText = R"(
struct Out { float4 t1 : TEXCOORD1; float4 place : SV_POSITION; float4 t0 : TEXCOORD0; };
Out RenderPassVS0(float3 position : POSITION)
{
  Out o;
  o.place = float4(position, 1);
  o.t0 = float4(1,2,3,4);
  o.t1 = float4(-1.5,2.5,0,-7);
  return o;
})";

constexpr const char* pixelText = R"(
cbuffer constants : register(b0) { float4x4 M; float4 A[4]; };
Texture2D Tex : register(t0);
SamplerState smp : register(s0);
struct In { float4 t0 : TEXCOORD0; float4 t1 : TEXCOORD1; };
static const float4x4 K = { 1.0f,2.0f,3.0f,4.0f,5.0f,6.0f,7.0f,8.0f,9.0f,10.0f,11.0f,12.0f,13.0f,14.0f,15.0f,16.0f };
float4 scale(inout float4 a,float b) { float4 r0; r0 = a * b; a.x = 77.0f; return r0; }
float whole(float4 a) { return a; }
float4 RenderPassPS0(In i) : SV_Target
{
  float4 r0; float4 r1; float4 r2; float x;
  r1 = i.t0; r2 = i.t1;
  )";

struct Constants {
    std::array<float, 16> matrix;
    std::array<std::array<float, 4>, 4> vectors;
};

} // namespace

// r0 starts at 0, r1 is 1 2 3 4 and r2 -1.5 2.5 0 -7.
TEST(ShaderValues, AreThoseOfTheOriginalCompiler) {
    std::string messages;
    const std::unique_ptr<GpuDevice> gpu = CreateGpuDevice(
        {.validation = true,
         .softwareDriver = true,
         .onMessage = [&messages](std::string_view message) { messages += message; }},
        messages);
    ASSERT_NE(gpu, nullptr) << messages;
    const auto target = gpu->CreateTarget(1, 1);
    const auto vertex =
        gpu->CreateShader(CompileHlsl({ShaderStage::Vertex, vertexText, "RenderPassVS0"}).spirv);
    ASSERT_NE(vertex, nullptr);
    const std::array<float, 9> corners = {-1, 3, 0, 3, -1, 0, -1, -1, 0};
    Constants constants{};
    for (int k = 0; k < 16; ++k) {
        constants.matrix[k] = static_cast<float>(10 * (k / 4) + k % 4 + 1); // 1 2 3 4, 11 12 ...
        constants.vectors[k / 4][k % 4] = static_cast<float>(k);
    }

    struct Case {
        const char* statements;
        const char* expected; // null: nothing is drawn
    };
    for (const Case& c : {
             // Matrices: a row vector times rows
             Case{"r0 = mul(r1,M);", "210,220,230,240"},
             Case{"r0 = mul(r1,K);", "90,100,110,120"},
             Case{"r0 = M[1];", "11,12,13,14"},
             Case{"r0 = float4( r1.xyz , 0.0f); r0 = mul(r0,M); r0.w = 0.0f;", "86,92,98,0"},
             // Vectors are cut silently, numbers spread
             Case{"r0.xyz = r1;", "1,2,3,0"},
             Case{"x = r1 * r2; r0 = x;", "-1.5,-1.5,-1.5,-1.5"},
             Case{"r0.xyz = max( r1.xyz , r2 );", "1,2.5,3,0"},
             Case{"r0 = dot(r1,r2.xy);", "3.5,3.5,3.5,3.5"},
             Case{"r0 = scale(r1,r2); r0.x = r0.x + r1.x;", "75.5,-3,-4.5,-6"},
             Case{"r0.x = whole(r2);", "-1.5,0,0,0"},
             Case{"r0.x = refract( float4(0,-1,0,0) , float4(0,1,0,0) , r1).y;", "-1,0,0,0"},
             // Conditions of vectors choose each component
             Case{"r0 = ( r1 < r2 ) ? 1.0f : 0.0f;", "0,1,0,0"},
             Case{"r0 = ( r2 >= 0.0f ) ? r1 : r2;", "-1.5,2,3,-7"},
             // Whole and broken numbers
             Case{"r0 = A[r1.y];", "8,9,10,11"},
             Case{"r0 = A[r1.x+0.9f];", "4,5,6,7"},
             Case{"r0 = fmod( r2 , 2.0f );", "-1.5,0.5,0,-1"},
             Case{"r0 = round( float4(0.5,1.5,2.5,-2.5) );", "0,2,2,-2"},
             Case{"[loop] for (int a0=0;a0<4;a0++) { r0.x = (float) a0; r0.y += r0.x; }",
                  "3,6,0,0"},
             // No number becomes the limit
             Case{"r0 = max( r0 / r0 , r1 );", "1,2,3,4"},
             Case{"r0 = clamp( r0 / r0 , 0.0f, 1.0f );", "0,0,0,0"},
             // Discarding
             Case{"if (r1.x<0.0f) discard;", "0,0,0,0"},
             Case{"if (r1.x>0.0f) discard; r0 = r1;", nullptr},
         }) {
        const std::string text =
            std::string(pixelText) + c.statements + "\n  return abs(r0 - float4(" +
            (c.expected ? c.expected : "1,2,3,4") + ")) < 0.001f ? 1.0f : 0.0f;\n}";
        const CompiledHlsl compiled = CompileHlsl({ShaderStage::Pixel, text, "RenderPassPS0"});
        const auto pixel = gpu->CreateShader(compiled.spirv);
        ASSERT_NE(pixel, nullptr) << c.statements << "\n" << compiled.messages;
        GpuPipelineState state;
        state.vertexShader = vertex.get();
        state.pixelShader = pixel.get();
        state.vertexElements = {{.location = VertexSemanticLocation("POSITION")}};
        state.vertexStrides = {12, 0};
        GpuDraw draw;
        draw.target = target.get();
        draw.pipeline = gpu->FindPipeline(state);
        draw.pixel.constants = gpu->PushData(std::as_bytes(std::span(&constants, 1)));
        draw.vertices[0] = gpu->PushData(std::as_bytes(std::span(corners)));
        draw.count = 3;
        gpu->Clear(*target, {.color = {{0, 0, 0, 0}}});
        gpu->Draw(draw);
        EXPECT_EQ(gpu->ReadTexture(*target->color), std::vector<uint8_t>(4, c.expected ? 255 : 0))
            << c.statements;
    }
    EXPECT_EQ(messages, "");
}
