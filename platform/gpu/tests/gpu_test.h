#pragma once

// What tests on the software driver share: a device whose faults fail the test, and shaders.

#include <gtest/gtest.h>

#include "platform/gpu/gpu.h"
#include "platform/shaders/hlsl.h"

struct TestVertex {
    std::array<float, 3> position; // POSITION0
    std::array<uint8_t, 4> color;  // COLOR0
    std::array<float, 2> uv;       // TEXCOORD0
};

using Pixel = std::array<int, 4>; // R, G, B, A

// The parameter says whether it is OpenGL: each suite runs on both.
class GpuTest : public ::testing::TestWithParam<bool> {
protected:
    void SetUp() override;
    void TearDown() override;

    void CompileAll();
    std::unique_ptr<GpuShader> Compile(ShaderStage stage, const std::string& text);

    // Draws into the target with positions as they stand, moved by the constant "offset", and the
    // vertex colour times the constant "tint" (1 1 1 1 for PlainDraw).
    GpuPipelineState PlainState();
    GpuDraw PlainDraw(GpuTarget& target, const GpuPipelineState& state,
                      std::span<const TestVertex> vertices);

    template <typename T>
    GpuSlice Push(const T& values) {
        return gpu->PushData(std::as_bytes(std::span(values)));
    }

    Pixel At(const GpuTexture& texture, int x, int y, int level = 0);

    std::unique_ptr<GpuDevice> gpu;
    std::string messages; // from the validation layer; must stay empty
    std::unique_ptr<GpuShader> plainVertex;
    std::unique_ptr<GpuShader> plainPixel;
    std::unique_ptr<GpuShader> texturedPixel; // the texture in t0 alone
};

inline std::string BackEndName(const ::testing::TestParamInfo<bool>& info) {
    return info.param ? "OpenGl" : "Vulkan";
}

// Two triangles that fill the rectangle in clip space, clockwise on the screen.
std::vector<TestVertex> Rectangle(float left, float top, float right, float bottom, float depth = 0,
                                  std::array<uint8_t, 4> color = {255, 255, 255, 255});

// The same triangles seen from behind.
std::vector<TestVertex> TurnedOver(std::vector<TestVertex> vertices);

std::vector<uint8_t> FilledPixels(int count, std::array<uint8_t, 4> color);
