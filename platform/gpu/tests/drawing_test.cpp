#include "platform/gpu/tests/gpu_test.h"

namespace {

constexpr std::array<uint8_t, 4> red{255, 0, 0, 255};
constexpr std::array<uint8_t, 4> green{0, 255, 0, 255};

const Pixel noPixel{0, 0, 0, 0};
const Pixel redPixel{255, 0, 0, 255};
const Pixel greenPixel{0, 255, 0, 255};

class Drawing : public GpuTest {};

} // namespace

INSTANTIATE_TEST_SUITE_P(Gpu, Drawing, ::testing::Bool(), BackEndName);

TEST_P(Drawing, ClearedTargetIsReadBack) {
    const auto target = gpu->CreateTarget(64, 48);
    EXPECT_EQ(*gpu->ReadTexture(*target->color), FilledPixels(64 * 48, {0, 0, 0, 0}));
    gpu->Clear(*target, {.color = {{0.2f, 0.4f, 0.6f, 1}}});
    EXPECT_EQ(*gpu->ReadTexture(*target->color), FilledPixels(64 * 48, {51, 102, 153, 255}));
}

// The upper left quarter of clip space is the upper left quarter of the picture, and its clockwise
// triangles are front faces.
TEST_P(Drawing, UpIsUpAndClockwiseFacesAreFront) {
    struct Case {
        GpuCull cull;
        bool turnedOver;
        bool visible;
    };
    for (const Case& c : {Case{GpuCull::None, false, true}, Case{GpuCull::None, true, true},
                          Case{GpuCull::Back, false, true}, Case{GpuCull::Back, true, false},
                          Case{GpuCull::Front, false, false}, Case{GpuCull::Front, true, true}}) {
        const auto target = gpu->CreateTarget(8, 8);
        GpuPipelineState state = PlainState();
        state.cull = c.cull;
        const std::vector<TestVertex> quarter = Rectangle(-1, 1, 0, 0, 0, red);
        gpu->Draw(PlainDraw(*target, state, c.turnedOver ? TurnedOver(quarter) : quarter));
        EXPECT_EQ(At(*target->color, 0, 0), c.visible ? redPixel : noPixel);
        EXPECT_EQ(At(*target->color, 3, 3), c.visible ? redPixel : noPixel);
        EXPECT_EQ(At(*target->color, 4, 3), noPixel);
        EXPECT_EQ(At(*target->color, 3, 4), noPixel);
    }
}

TEST_P(Drawing, ViewportAndScissorCountFromTheTop) {
    const auto target = gpu->CreateTarget(16, 16);
    GpuDraw draw = PlainDraw(*target, PlainState(), Rectangle(-1, 1, 1, 0, 0, red));
    draw.viewport = {4, 2, 8, 8};   // its upper half is drawn: rows 2 to 5
    draw.scissor = {-3, 3, 10, 90}; // what lies outside the target is ignored
    gpu->Draw(draw);
    for (const auto& [x, y, expected] : {std::tuple{4, 3, redPixel},
                                         {6, 5, redPixel},
                                         {4, 2, noPixel},
                                         {3, 3, noPixel},
                                         {7, 4, noPixel},
                                         {4, 6, noPixel}}) {
        EXPECT_EQ(At(*target->color, x, y), expected) << x << ' ' << y;
    }
}

// An effect with a red pass and a green one that is added. Drawn twice, it must look the same.
TEST_P(Drawing, TwoPassesWithBlending) {
    const auto target = gpu->CreateTarget(4, 4);
    GpuPipelineState opaque = PlainState();
    GpuPipelineState added = PlainState();
    added.blend = true;
    added.targetColor = added.targetAlpha = GpuBlendFactor::One;
    for (int time = 0; time < 2; time++) {
        gpu->Draw(PlainDraw(*target, opaque, Rectangle(-1, 1, 1, -1, 0, red)));
        gpu->Draw(PlainDraw(*target, added, Rectangle(-1, 1, 1, -1, 0, green)));
        EXPECT_EQ(At(*target->color, 1, 1), (Pixel{255, 255, 0, 255}));
    }

    // Half of it over yellow, without touching blue and alpha.
    GpuPipelineState mixed = PlainState();
    mixed.blend = true;
    mixed.sourceColor = GpuBlendFactor::SourceAlpha;
    mixed.targetColor = GpuBlendFactor::InverseSourceAlpha;
    mixed.colorWriteMask = 1 | 2;
    gpu->Draw(PlainDraw(*target, mixed, Rectangle(-1, 1, 1, -1, 0, {55, 155, 255, 51})));
    // 51 / 255 = 0.2: 0.2 * 55 + 0.8 * 255 = 215, 0.2 * 155 + 0.8 * 255 = 235
    EXPECT_EQ(At(*target->color, 1, 1), (Pixel{215, 235, 0, 255}));
}

TEST_P(Drawing, DepthRunsFromZeroToOne) {
    const auto target = gpu->CreateTarget(4, 4);
    const auto draw = [&](float depth, GpuCompare compare, bool write, std::array<uint8_t, 4> color,
                          float bias = 0) {
        GpuPipelineState state = PlainState();
        state.depthTest = true;
        state.depthWrite = write;
        state.depthCompare = compare;
        state.depthBias = bias;
        gpu->Draw(PlainDraw(*target, state, Rectangle(-1, 1, 1, -1, depth, color)));
        return At(*target->color, 2, 2);
    };
    EXPECT_EQ(draw(1.001f, GpuCompare::Always, true, red), noPixel); // behind the far plane
    EXPECT_EQ(draw(-0.001f, GpuCompare::Always, true, red), noPixel);
    EXPECT_EQ(draw(0.5f, GpuCompare::Less, true, red), redPixel);
    EXPECT_EQ(draw(0.6f, GpuCompare::LessOrEqual, true, green), redPixel);
    EXPECT_EQ(draw(0.4f, GpuCompare::LessOrEqual, false, green), greenPixel);
    EXPECT_EQ(draw(0.5f, GpuCompare::LessOrEqual, true, red), redPixel); // 0.4 wasn't written
    EXPECT_EQ(draw(0.5f, GpuCompare::Less, true, green), redPixel);
    EXPECT_EQ(draw(0.5f, GpuCompare::Less, true, green, -10), greenPixel); // drawn nearer
    gpu->Clear(*target, {.depth = 0.3f});
    EXPECT_EQ(draw(0.4f, GpuCompare::Less, true, red), greenPixel);
    EXPECT_EQ(draw(0.2f, GpuCompare::Less, true, red), redPixel);
}

// One draw counts front faces up and back faces down. The result is looked at with the reference
// and through the masks.
TEST_P(Drawing, TwoSidedStencil) {
    const auto target = gpu->CreateTarget(4, 1);
    gpu->Clear(*target, {.stencil = uint8_t{5}});
    GpuPipelineState count = PlainState();
    count.colorWriteMask = 0;
    count.stencilTest = true;
    count.stencilFront.pass = GpuStencilOperation::IncrementWrapped;
    count.stencilBack.pass = GpuStencilOperation::DecrementWrapped;
    // Columns: front; front and back; back; nothing.
    std::vector<TestVertex> faces = Rectangle(-1, 1, 0, -1);
    const std::vector<TestVertex> backFaces = TurnedOver(Rectangle(-0.5f, 1, 0.5f, -1));
    faces.insert(faces.end(), backFaces.begin(), backFaces.end());
    gpu->Draw(PlainDraw(*target, count, faces));
    EXPECT_EQ(*gpu->ReadTexture(*target->color), FilledPixels(4, {0, 0, 0, 0}));

    struct Case {
        GpuCompare compare;
        uint8_t reference;
        uint8_t readMask;
        std::array<bool, 4> visible;
    };
    for (const Case& c : {Case{GpuCompare::Equal, 6, 0xFF, {true, false, false, false}},
                          Case{GpuCompare::Equal, 5, 0xFF, {false, true, false, true}},
                          Case{GpuCompare::Less, 5, 0xFF, {true, false, false, false}},
                          Case{GpuCompare::Equal, 0, 1, {true, false, true, false}}}) {
        gpu->Clear(*target, {.color = {{0, 0, 0, 0}}});
        GpuPipelineState look = PlainState();
        look.stencilTest = true;
        look.stencilFront.compare = c.compare;
        look.stencilReadMask = c.readMask;
        GpuDraw draw = PlainDraw(*target, look, Rectangle(-1, 1, 1, -1, 0, red));
        draw.stencilReference = c.reference;
        gpu->Draw(draw);
        for (int x = 0; x < 4; x++) {
            EXPECT_EQ(At(*target->color, x, 0), c.visible[x] ? redPixel : noPixel) << x;
        }
    }
}

// A picture is drawn, read by another draw, kept, and drawn on. While it is drawn into, draws see
// no texture in its place.
TEST_P(Drawing, TargetIsDrawnSampledAndReadBack) {
    const auto first = gpu->CreateTarget(4, 4);
    const auto second = gpu->CreateTarget(4, 4);
    GpuPipelineState textured = PlainState();
    textured.pixelShader = texturedPixel.get();

    gpu->Clear(*first, {.color = {{0, 0, 1, 1}}});
    gpu->Draw(PlainDraw(*first, PlainState(), Rectangle(-1, 1, 0, 0, 0, red)));
    GpuDraw copy = PlainDraw(*second, textured, Rectangle(-1, 1, 1, -1));
    copy.pixel.textures[0] = first->color.get();
    copy.pixel.sampler.filter = GpuFilter::Nearest;
    gpu->Draw(copy);
    gpu->Draw(PlainDraw(*first, PlainState(), Rectangle(0, 0, 1, -1, 0, green)));

    EXPECT_EQ(At(*second->color, 0, 0), redPixel);
    EXPECT_EQ(At(*second->color, 3, 3), (Pixel{0, 0, 255, 255}));
    EXPECT_EQ(At(*first->color, 0, 0), redPixel);
    EXPECT_EQ(At(*first->color, 3, 3), greenPixel);
    EXPECT_EQ(gpu->EndFrame(), GpuStatus::Ok);

    copy = PlainDraw(*second, textured, Rectangle(-1, 1, 1, -1));
    for (const GpuTexture* none : {second->color.get(), static_cast<GpuTexture*>(nullptr)}) {
        gpu->Clear(*second, {.color = {{1, 1, 1, 1}}});
        copy.pixel.textures[0] = none;
        gpu->Draw(copy);
        EXPECT_EQ(*gpu->ReadTexture(*second->color), FilledPixels(16, {0, 0, 0, 0}));
    }
}

// A red and a green texel, read beside the texture and half-way between the two.
TEST_P(Drawing, Samplers) {
    const auto target = gpu->CreateTarget(1, 1);
    const auto texture = gpu->CreateTexture(2, 1);
    std::vector<uint8_t> texels = FilledPixels(1, red);
    texels.insert(texels.end(), green.begin(), green.end());
    EXPECT_TRUE(gpu->UpdateTexture(*texture, 0, {0, 0, 2, 1}, texels));
    GpuPipelineState state = PlainState();
    state.pixelShader = texturedPixel.get();
    struct Case {
        float u;
        GpuSampler sampler;
        Pixel expected;
    };
    for (const Case& c :
         {Case{1.25f, {GpuFilter::Nearest, GpuAddress::Wrap, GpuAddress::Clamp}, redPixel},
          Case{1.25f, {GpuFilter::Nearest, GpuAddress::Clamp, GpuAddress::Wrap}, greenPixel},
          Case{1.25f, {GpuFilter::Nearest, GpuAddress::Mirror, GpuAddress::Wrap}, greenPixel},
          Case{1.75f, {GpuFilter::Nearest, GpuAddress::Mirror, GpuAddress::Wrap}, redPixel},
          Case{0.5f, {}, Pixel{128, 128, 0, 255}}}) {
        std::vector<TestVertex> vertices = Rectangle(-1, 1, 1, -1);
        for (TestVertex& vertex : vertices) {
            vertex.uv = {c.u, 0.5f};
        }
        GpuDraw draw = PlainDraw(*target, state, vertices);
        draw.pixel.textures[0] = texture.get();
        draw.pixel.sampler = c.sampler;
        gpu->Draw(draw);
        const Pixel pixel = At(*target->color, 0, 0);
        for (size_t i = 0; i < pixel.size(); i++) {
            EXPECT_NEAR(pixel[i], c.expected[i], 1) << c.u;
        }
    }
}

// Every draw paints one pixel of its own, placed and coloured by constants.
TEST_P(Drawing, TenThousandDrawsWithTheirOwnConstants) {
    constexpr int side = 100;
    const auto target = gpu->CreateTarget(side, side);
    const std::vector<TestVertex> pixel = Rectangle(-1, 1, -1 + 2.0f / side, 1 - 2.0f / side);
    const auto buffer = gpu->CreateBuffer(std::as_bytes(std::span(pixel)));
    GpuDraw draw = PlainDraw(*target, PlainState(), pixel);
    draw.vertices[0] = {buffer.get()};
    std::vector<uint8_t> expected;
    for (int frame = 0; frame < 3; frame++) { // more than are under way at a time
        expected.clear();
        for (int i = 0; i < side * side; i++) {
            const int x = i % side;
            const int y = i / side;
            const std::array<uint8_t, 4> color{static_cast<uint8_t>(x), static_cast<uint8_t>(y),
                                               static_cast<uint8_t>(frame), 255};
            draw.vertex.constants = Push(std::array{x * 2.0f / side, y * -2.0f / side, 0.0f, 0.0f});
            draw.pixel.constants =
                Push(std::array{color[0] / 255.0f, color[1] / 255.0f, color[2] / 255.0f, 1.0f});
            gpu->Draw(draw);
            expected.insert(expected.end(), color.begin(), color.end());
        }
        EXPECT_EQ(gpu->EndFrame(), GpuStatus::Ok);
    }
    EXPECT_EQ(*gpu->ReadTexture(*target->color), expected);
}
