#include "platform/gpu/texture_filter.h"

#include "platform/gpu/tests/gpu_test.h"

namespace {

class TextureFilterTest : public GpuTest {
protected:
    // Red on the left and green on the right.
    std::unique_ptr<GpuTexture> MakeTexture() {
        auto texture = gpu->CreateTexture(2, 1);
        const std::vector<uint8_t> pixels = {255, 0, 0, 255, 0, 255, 0, 255};
        EXPECT_TRUE(gpu->UpdateTexture(*texture, 0, {0, 0, 2, 1}, pixels));
        return texture;
    }
};

} // namespace

INSTANTIATE_TEST_SUITE_P(Gpu, TextureFilterTest, ::testing::Bool(), BackEndName);

// The red of one texture and the green of the other: only where both are filtered do they mix.
TEST_P(TextureFilterTest, HoldsForOneTextureAlone) {
    const auto shader = Compile(ShaderStage::Pixel, R"(
        Texture2D first : register(t0);
        Texture2D second : register(t3);
        SamplerState smp : register(s0);
        float4 Read(Texture2D picture, float2 uv) { return picture.Sample(smp, uv); }
        float4 RenderPassPS0(float4 place : SV_Position, float4 color : COLOR0,
                             float2 uv : TEXCOORD0) : SV_Target {
            return float4(Read(first, uv).r, second.Sample(smp, uv).g, 0, 1);
        })");
    const auto target = gpu->CreateTarget(8, 1);
    const auto first = MakeTexture(), second = MakeTexture();
    const auto mixes = [&](GpuFilter filter) {
        GpuPipelineState state = PlainState();
        state.pixelShader = shader.get();
        GpuDraw draw = PlainDraw(*target, state, Rectangle(-1, 1, 1, -1));
        draw.pixel.textures[0] = first.get();
        draw.pixel.textures[3] = second.get();
        draw.pixel.sampler = {filter, GpuAddress::Clamp, GpuAddress::Clamp};
        gpu->Draw(draw);
        const Pixel pixel = At(*target->color, 3, 0);
        return std::array{pixel[0] != 255, pixel[1] != 0};
    };
    constexpr std::array both = {true, true}, none = {false, false};
    EXPECT_EQ(mixes(GpuFilter::Linear), both);
    EXPECT_EQ(mixes(GpuFilter::Nearest), none);

    ASSERT_TRUE(gpu->ReadTexture(*second));
    ASSERT_TRUE(FilterLastTexture(*gpu, GpuFilter::Nearest));
    EXPECT_EQ(mixes(GpuFilter::Linear), (std::array{true, false}));
    ASSERT_TRUE(gpu->ReadTexture(*first));
    ASSERT_TRUE(FilterLastTexture(*gpu, GpuFilter::Linear));
    EXPECT_EQ(mixes(GpuFilter::Nearest), (std::array{true, false}));
}

TEST_P(TextureFilterTest, LastOneIsTheOneDrawnWithAndGoes) {
    const auto target = gpu->CreateTarget(8, 1);
    auto texture = MakeTexture();
    const auto other = MakeTexture();
    GpuPipelineState state = PlainState();
    state.pixelShader = texturedPixel.get();
    const auto draw = [&] {
        GpuDraw draw = PlainDraw(*target, state, Rectangle(-1, 1, 1, -1));
        draw.pixel.textures[0] = texture.get();
        draw.pixel.sampler = {GpuFilter::Linear, GpuAddress::Clamp, GpuAddress::Clamp};
        gpu->Draw(draw);
    };
    draw();
    ASSERT_TRUE(FilterLastTexture(*gpu, GpuFilter::Nearest));
    draw();
    EXPECT_EQ(At(*target->color, 3, 0), (Pixel{255, 0, 0, 255}));
    draw();
    texture.reset();
    EXPECT_FALSE(FilterLastTexture(*gpu, GpuFilter::Linear));
    texture = MakeTexture(); // perhaps with the old one's number
    draw();
    EXPECT_NE(At(*target->color, 3, 0), (Pixel{255, 0, 0, 255}));
}
