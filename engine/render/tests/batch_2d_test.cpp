#include "engine/render/batch_2d.h"

#include <cmath>
#include <cstring>
#include <limits>

#include "engine/mesh/object3d.h"
#include "engine/render/builtin_textures.h"
#include "engine/render/object_buffers.h"
#include "engine/render/quad_states.h"
#include "engine/render/tests/device_test.h"
#include "engine/render/thick_lines.h"

namespace {

const Pixel noPixel{0, 0, 0, 0};
const Pixel white{255, 255, 255, 255};
const Pixel red{255, 0, 0, 255};
const Pixel green{0, 255, 0, 255};
const Pixel blue{0, 0, 255, 255};

class Batches : public DeviceTest {
protected:
    void SetUp() override {
        DeviceTest::SetUp();
        MakeTexture(0, {255, 255, 255, 255});
        SetCurrentTexture(device, 0);
    }

    Pixel Drawn(int x, int y) {
        Flush2DBatch(device);
        return At(x, y);
    }

    void Square(float x, float y, float r, float g, float b) {
        DrawQuad2D(device, x, y, 16, 16, 0, 0, 1, 1, r, g, b);
    }

    void DepthSquare(float z, float r, float g, float b) {
        DrawQuad2DDepth(device, z, 1, 0, 0, 16, 16, 0, 0, 1, 1, r, g, b);
    }
};

} // namespace

TEST_F(Batches, QuadsCoverTheirPixels) {
    using Place = std::array<int, 2>;
    struct Case {
        const char* name;
        std::function<void()> draw;
        std::vector<Place> inside;
        std::vector<Place> outside;
    };
    const Case cases[] = {
        {"plain",
         [&] { DrawQuad2D(device, 10, 20, 16, 8, 0, 0, 1, 1, 1, 0, 0); },
         {{10, 20}, {25, 27}},
         {{9, 20}, {26, 20}, {10, 19}, {10, 28}}},
        {"rotated",
         [&] { DrawQuad2DRotated(device, 32, 32, 10, 4, 90, 0, 0, 1, 1, 1, 0, 0, 1); },
         {{28, 22}, {35, 41}},
         {{27, 32}, {36, 32}, {32, 21}, {32, 42}}},
        {"slanted",
         [&] { DrawQuad2DSlanted(device, 10, 10, 10, 10, 10, 0, 0, 1, 1, 1, 0, 0, 1); },
         {{20, 10}, {28, 10}, {11, 19}, {19, 19}},
         {{18, 10}, {30, 10}, {9, 19}, {21, 19}}},
        {"with depth",
         [&] { DrawQuad2DDepthAlpha(device, 0.2f, 1, 0, 0, 4, 4, 0, 0, 1, 1, 1, 0, 0, 1); },
         {{0, 0}, {3, 3}},
         {{4, 0}, {0, 4}}},
        {"triangle",
         [&] { DrawTriangle2D(device, 0, 0, 20, 0, 0, 20, 0, 0, 1, 0, 0, 1, 1, 0, 0, 1); },
         {{0, 0}, {17, 0}, {0, 17}},
         {{11, 11}, {20, 0}}},
        {"line",
         [&] { DrawLine2D(device, 3, 5.5f, 20, 5.5f, 1, 0, 0); },
         {{4, 5}, {18, 5}},
         {{1, 5}, {22, 5}, {10, 4}, {10, 6}}},
    };
    for (const Case& c : cases) {
        ClearTargetBlack(device);
        c.draw();
        Flush2DBatch(device);
        for (const auto& [x, y] : c.inside) {
            EXPECT_EQ(At(x, y), red) << c.name << ' ' << x << ' ' << y;
        }
        for (const auto& [x, y] : c.outside) {
            EXPECT_EQ(At(x, y), noPixel) << c.name << ' ' << x << ' ' << y;
        }
    }
}

// The texture turns with its quad, the colours run from A to B.
TEST_F(Batches, TexturesAndColorsLieTheRightWay) {
    const std::array<uint8_t, 8> redAndGreen = {255, 0, 0, 255, 0, 255, 0, 255};
    CreateTexture(device, 1, 2, 1, redAndGreen, 2, 1, 0);
    SetCurrentTexture(device, 1);
    DrawQuad2DRotated(device, 32, 32, 16, 16, 90, 0.25f, 0, 0.75f, 1, 1, 1, 1, 1);
    EXPECT_GT(Drawn(32, 17)[1], 240); // its right side is up
    EXPECT_GT(At(32, 46)[0], 240);

    SetCurrentTexture(device, 0);
    for (const bool horizontal : {false, true}) {
        DrawQuad2DColors(device, 0, 0, 64, 64, 0, 0, 1, 1, 1, 0, 0, 1, 0, 0, 1, 1, horizontal);
        EXPECT_GT(Drawn(0, 0)[0], 250);
        EXPECT_GT(At(63, 63)[2], 250);
        EXPECT_GT(At(63, 0)[horizontal ? 2 : 0], 250);
    }
}

// Also where they are out of range, or no numbers.
TEST_F(Batches, QuadsPackColors) {
    constexpr float nan = std::numeric_limits<float>::quiet_NaN();
    for (const Vec4& c : {Vec4{0, 1, 0.5f, 0.998f}, Vec4{-0.1f, 1.5f, -300, 300},
                          Vec4{nan, 1e9f, -1e30f, INFINITY}, Vec4{8421504, -8421505, 2, 1e-30f}}) {
        DrawQuad2DAlpha(device, 0, 0, 9, 9, 0, 0, 1, 1, c.x, c.y, c.z, c.w);
        const VertexBuffer& quads = *device.batch2D.quadBatch;
        const int last = 4 * device.batch2D.quadCount - 1;
        uint32_t color = 0;
        std::memcpy(&color, quads.mappedVertices + last * quads.format.stride + quads.format.color,
                    sizeof(color));
        const auto byte = [](float value) {
            return static_cast<uint32_t>(TruncateToInt(value * 255)) & 0xFF;
        };
        EXPECT_EQ(color, byte(c.x) | byte(c.y) << 8 | byte(c.z) << 16 | byte(c.w) << 24) << c.x;
    }
}

TEST_F(Batches, QuadsAreDrawnTogether) {
    struct Case {
        const char* name;
        std::function<void()> draw;
        int draws;
        int vertices;
    };
    const Case cases[] = {
        {"more than a batch holds",
         [&] {
             for (int i = 0; i < 1025; i++) {
                 Square(0, 0, 1, 1, 1);
             }
         },
         2, 4100},
        {"lines",
         [&] {
             for (int i = 0; i < 130; i++) {
                 DrawLine2D(device, 0, 0, 9, 9, 1, 1, 1);
             }
         },
         3, 260},
        {"flat ones and others",
         [&] {
             Square(0, 0, 1, 1, 1);
             DepthSquare(0.5f, 1, 1, 1);
             DepthSquare(0.5f, 1, 1, 1);
             Square(0, 0, 1, 1, 1);
         },
         3, 16},
        {"outside of the viewport",
         [&] {
             for (const Vec2 place : {Vec2{-17, 0}, Vec2{65, 0}, Vec2{0, -17}, Vec2{0, 65}}) {
                 Square(place.x, place.y, 1, 1, 1);
             }
         },
         0, 0},
        {"just touching it", [&] { Square(-16, 0, 1, 1, 1); }, 1, 4},
        {"too thin",
         [&] {
             DrawQuad2DDepthAlpha(device, 0, 1, 0, 0, 0.5f, 9, 0, 0, 1, 1, 1, 1, 1, 1);
             DrawQuad2DDepth(device, 0, 1, 0, 0, 0, 9, 0, 0, 1, 1, 1, 1, 1);
         },
         0, 0},
        {"another texture",
         [&] {
             Square(0, 0, 1, 1, 1);
             SetCurrentTexture(device, 3);
             SetCurrentTexture(device, 0);
             SetCurrentTexture(device, 0);
         },
         1, 4},
    };
    for (const Case& c : cases) {
        device.statistics = {};
        c.draw();
        Flush2DBatch(device);
        Flush2DBatch(device);
        EXPECT_EQ(device.statistics.draws, c.draws) << c.name;
        EXPECT_EQ(device.statistics.vertices, c.vertices) << c.name;
    }
}

// Flat quads lie over everything, also over nearer things, and leave all states as they were.
TEST_F(Batches, DepthIsTestedOnlyForQuadsThatHaveOne) {
    DepthSquare(0.3f, 1, 0, 0);
    DepthSquare(0.4f, 0, 1, 0);
    EXPECT_EQ(Drawn(3, 3), red);
    Square(0, 0, 0, 0, 1);
    EXPECT_EQ(Drawn(3, 3), blue);
    DepthSquare(0.35f, 0, 1, 0); // the flat one has left no depth
    EXPECT_EQ(Drawn(3, 3), blue);
    DepthSquare(0.25f, 0, 1, 0);
    EXPECT_EQ(Drawn(3, 3), green);

    // Afterwards depth counts, whatever was before.
    SetRenderState(device, renderDepth, depthOn);
    const DrawStates withDepth = device.drawStates;
    for (const int depth : {depthOff, depthNoWrite, depthOn}) {
        SetRenderState(device, renderDepth, depth);
        Square(0, 0, 1, 1, 1);
        Flush2DBatch(device);
        EXPECT_EQ(device.drawStates, withDepth);
        EXPECT_EQ(GetRenderState(device, cachedDepth), depthOn);
    }
    ClearTargetBlack(device);
    Square(0, 0, 1, 0, 0);
    DrawQuad2DNow(device, 8, 0, 16, 16, 0, 0, 1, 1, 0, 1, 0); // as far away as it gets
    EXPECT_EQ(At(1, 1), red);
    EXPECT_EQ(At(20, 1), green);
    Draw(device, *MakeRectangle(device, bufferPosition | bufferColor, -1, 1, 1, -1, 0.9f));
    EXPECT_EQ(At(20, 1), white);
}

TEST_F(Batches, LinesAndQuadsKeepTheirOrder) {
    DrawLine2D(device, 0, 4.5f, 60, 4.5f, 1, 0, 0);
    Square(0, 0, 0, 1, 0);
    EXPECT_EQ(Drawn(8, 4), green);
    EXPECT_EQ(At(30, 4), red);
    DrawLine2D(device, 0, 4.5f, 60, 4.5f, 0, 0, 1);
    EXPECT_EQ(Drawn(8, 4), blue);
    // What is drawn at once lies over what was queued before.
    Square(0, 0, 1, 0, 0);
    const std::array<Vec3, 4> corners = {{{-1, 1, 0}, {1, 1, 0}, {1, -1, 0}, {-1, -1, 0}}};
    DrawQuad3D(device, corners, 1, 1, 1);
    EXPECT_EQ(Drawn(8, 4), white);
}

TEST_F(Batches, TheOriginMovesQuadsAndItsOffsetLines) {
    Set2DOrigin(device, 20, 0);
    device.batch2D.lineOffset = {0, 10};
    Square(0, 0, 1, 0, 0);
    DrawLine2D(device, 0, 0.5f, 60, 0.5f, 0, 1, 0);
    EXPECT_EQ(Drawn(19, 0), noPixel);
    EXPECT_EQ(At(20, 0), red);
    EXPECT_EQ(At(5, 10), green);
}

TEST_F(Batches, NothingIsDrawnWhileOutputIsOff) {
    Square(0, 0, 1, 0, 0);
    DrawLine2D(device, 0, 30.5f, 60, 30.5f, 0, 1, 0);
    device.batch2D.output2DEnabled = false;
    Square(20, 0, 1, 0, 0);
    DrawTriangle2D(device, 0, 0, 60, 0, 0, 60, 0, 0, 1, 0, 0, 1, 1, 0, 0, 1);
    Flush2DBatch(device);
    device.batch2D.output2DEnabled = true;
    EXPECT_EQ(Drawn(3, 3), noPixel);
    EXPECT_EQ(At(23, 3), noPixel);
    EXPECT_EQ(At(3, 30), noPixel);
}

TEST_F(Batches, StatesChooseHowQuadsAreDrawn) {
    MakeTexture(1, {0, 255, 0, 100});
    SetCurrentTexture(device, 1);
    Square(0, 0, 1, 1, 1);
    EXPECT_EQ(Drawn(3, 3), (Pixel{0, 255, 0, 100}));
    SetRenderState(device, renderBlend, blendToggle2D);
    Square(0, 0, 1, 1, 1);
    EXPECT_EQ(Drawn(3, 3), green);
    SetRenderState(device, renderBlend, blendToggle2D);
    SetRenderState(device, renderAlphaTest, alphaTestOn);
    SetRenderState(device, renderAlphaTest, 101);
    Square(0, 0, 1, 1, 1);
    EXPECT_EQ(Drawn(3, 3), green); // not drawn over
    SetRenderState(device, renderAlphaTest, 99);
    Square(0, 0, 1, 1, 1);
    EXPECT_EQ(Drawn(3, 3), (Pixel{0, 255, 0, 100}));
    SetRenderState(device, renderAlphaTest, alphaTestOff);
    SetCurrentTexture(device, 77); // there is none, and the last one doesn't stay
    Square(0, 0, 1, 1, 1);
    EXPECT_EQ(Drawn(3, 3), noPixel);
}

// The effect gets a vector and a number beside each quad; without one these quads are dropped.
TEST_F(Batches, EffectsDrawQuadsWithVectors) {
    const auto draw = [this] {
        DrawQuad2DWithVector(device, {0.2f, 0.4f, 0.6f}, 0.8f, 0, 1, 0, 0, 16, 16, 0, 0, 1, 1, 1, 1,
                             1, 1);
    };
    draw();
    EXPECT_EQ(Drawn(3, 3), noPixel);
    Set2DBatchEffect(device,
                     MakeEffect("[VERTEXFORMAT] XYZ DIFFUSE TEX0 TEX1 TEX2 [DEFINES] MATRIX PROJ; "
                                "[TECHNIQUE] Model3 [PASS0] [POSITION] oPos = iPos *4 PROJ; "
                                "[MAPPING0] oTexture0.xy = iTexture1.xy; "
                                "[MAPPING1] oTexture1.xy = iTexture2.xy; "
                                "[SHADER] a = coord(Tex0); b = coord(Tex1); "
                                "Out.r = a.x; Out.g = a.y; Out.b = b.x; Out.a = b.y; [END]"));
    draw();
    Set2DBatchEffect(device, nullptr); // draws what was meant for the effect
    EXPECT_EQ(At(3, 3), (Pixel{51, 102, 153, 204}));
}

// Two steps of half the way: (1 + 0.5) * 4 samples * 0.1, and as many steps for wild numbers.
TEST_F(Batches, GlowIsGathered) {
    MakeTexture(1, {255, 0, 51, 255});
    SetCurrentTexture(device, 1);
    DrawParamQuad(device, 0, 0, 64, 64, 0.01f, 2, 0.1f, 1);
    EXPECT_NEAR(At(9, 9)[0], 153, 1);
    EXPECT_NEAR(At(9, 9)[2], 31, 1);
    DrawParamQuad2(device, 0, 0, 64, 64, 0.01f, -5, 0.1f, 1);
    EXPECT_NEAR(At(9, 9)[0], 102, 1);
    EXPECT_NEAR(At(9, 9)[2], 4, 1); // 0.2 squared
}

// Up is -y. A line that begins behind the eye is drawn from where it comes into view.
TEST_F(Batches, LinesInSpace) {
    SetProjectionFov(device, 90);
    SetViewMatrix(device, Mat4());
    SetWorldMatrix(device, Mat4());
    DrawLine3DProjected(device, {-1, -0.97f, 2}, {1, -0.97f, 2}, 1, 0, 0);
    EXPECT_EQ(Drawn(32, 16), red);
    EXPECT_EQ(At(14, 16), noPixel);
    DrawLine3DProjected(device, {0.01f, 0, -1}, {0.01f, 4, 8}, 0, 1, 0);
    EXPECT_EQ(Drawn(32, 62), green);
    EXPECT_EQ(At(32, 46), noPixel);
    DrawLine3DProjected(device, {-1, 0.01f, -2}, {1, 0.01f, -2}, 0, 1, 0);
    EXPECT_EQ(Drawn(20, 32), noPixel);
    DrawLine3D(device, {-1, -1.03f, 2}, {1, -1.03f, 2}, 0, 0, 1);
    EXPECT_EQ(Drawn(32, 15), blue);
    DrawProjectedLine(device, {-1, 1.03f, 2}, {1, 1.03f, 2}, 1, 0, 0);
    for (const int y : {47, 48, 49}) {
        EXPECT_EQ(Drawn(32, y), red) << y;
    }
}

TEST_F(Batches, ShapesAndPointsInSpace) {
    SetProjectionFov(device, 90);
    SetViewMatrix(device, Mat4());
    SetWorldMatrix(device, Mat4());
    MakeTexture(1, {0, 255, 0, 255});
    SetCurrentTexture(device, 1);
    // The upper left quarter of the view, and a triangle in its lower right one.
    std::array<ObjectVertex, 4> corners;
    SetPosition(corners[0], {-2, -2, 2});
    SetPosition(corners[1], {0, -2, 2});
    SetPosition(corners[2], {0, 0, 2});
    SetPosition(corners[3], {-2, 0, 2});
    const std::array<const ObjectVertex*, 4> pointers = {&corners[0], &corners[1], &corners[2],
                                                         &corners[3]};
    DrawTexturedQuad4(device, pointers, 1, 1, 1, 1);
    const std::array<Vec3, 3> triangle = {{{0, 0, 2}, {2, 0, 2}, {0, 2, 2}}};
    DrawTriangle3D(device, triangle, 1, 0, 0);
    EXPECT_EQ(At(1, 1), green);
    EXPECT_EQ(At(31, 31), green);
    EXPECT_EQ(At(33, 33), red);
    EXPECT_EQ(At(62, 62), noPixel);
    DrawTriangle2DColors(device, 40, 0, 60, 0, 40, 20, triangle); // its numbers as colours
    EXPECT_EQ(At(41, 1)[2], 254);                                 // 2 wraps

    // A point two units away, of size 1: a quarter of the view.
    Object3D cloud;
    SetPosition(cloud.vertices.emplace_back(), {0, 0, 2});
    SetVertexColour(cloud.vertices[0], {0, 0, 1, 1});
    const auto points = CreatePointSpriteBuffer(device, cloud);
    ClearTargetBlack(device);
    PreparePointSpriteEffect(device, 1, {1, 1, 1});
    SetCurrentVertexBuffer(device, points.get());
    DrawVertexBuffer(device);
    SetCurrentEffectBuffer(device, nullptr);
    EXPECT_EQ(At(25, 25), blue);
    EXPECT_EQ(At(38, 25), blue);
    EXPECT_EQ(At(32, 37), blue); // it is a triangle
    EXPECT_EQ(At(22, 32), noPixel);
    EXPECT_EQ(At(32, 41), noPixel);
}

// A target of 32 bars whose picture takes as many pixels: each has the mean of a bar and the gap
// beside it. The bars change between the draws.
TEST_F(Batches, PicturesOfTargetsCanBeFarAway) {
    constexpr int bars = 32, side = 16 * bars;
    SetProjectionFov(device, 90);
    SetViewMatrix(device, Mat4());
    SetWorldMatrix(device, Mat4());
    device.renderTargetsEnabled = true;
    ASSERT_TRUE(CreateRenderTarget(device, 0, side, side));
    const auto effect = MakeEffect(
        "[VERTEXFORMAT] XYZ DIFFUSE [DEFINES] PSVECTOR Tint; [TECHNIQUE] Model3 [PASS0] "
        "[POSITION] oPos = iPos; [SHADER] Out = Tint; [END]");
    SetEffectVector4Values(effect.get(), "Tint", 1, 1, 1, 1);
    const std::array<Vec3, 4> places = {{{-2, -2, 2}, {0, -2, 2}, {0, 0, 2}, {-2, 0, 2}}};
    const std::array<Vec2, 4> maps = {{{0, 0}, {1, 0}, {1, 1}, {0, 1}}};
    std::array<ObjectVertex, 4> corners;
    std::array<const ObjectVertex*, 4> pointers;
    for (int i = 0; i < 4; i++) {
        SetPosition(corners[i], places[i]);
        corners[i].u = maps[i].x;
        corners[i].v = maps[i].y;
        pointers[i] = &corners[i];
    }
    for (const float share : {0.75f, 0.25f}) {
        SetRenderState(device, renderTarget, firstRenderTargetId);
        ClearTarget(device, 0, 0, 0, 1);
        for (int i = 0; i < bars; i++) {
            const float left = 2.0f * static_cast<float>(i) / bars - 1;
            Draw(device,
                 *MakeRectangle(device, bufferPosition | bufferColor, left, 1,
                                left + 2 * share / bars, -1, share),
                 effect.get());
        }
        SetRenderState(device, renderTarget, screenTargetId);
        SetCurrentTexture(device, RenderTargetTextureIndex(firstRenderTargetId));
        DrawTexturedQuad4(device, pointers, 1, 1, 1, 1);
        for (const int x : {8, 9, 20}) {
            EXPECT_NEAR(At(x, 16)[0], 255 * share, 12) << x;
        }
    }
    // From near, nobody makes smaller versions of it.
    const auto shown = [&] {
        DrawTexturedQuad4(device, pointers, 1, 1, 1, 1);
        return EnsureBuiltinEffect(device, DeviceEffect::DiffuseModel).effect->pixel.textures[0];
    };
    EXPECT_NE(shown(), RenderTargetTexture(device, -1));
    for (ObjectVertex& corner : corners) {
        corner.u /= bars;
        corner.v /= bars;
    }
    EXPECT_EQ(shown(), RenderTargetTexture(device, -1));
}

// Quads that bring their states are drawn as if each was drawn at once, but with few draws.
TEST_F(Batches, ScopedQuadsKeepTheirStates) {
    const auto blended = [&](float x, float r, float g, float b) {
        const QuadStatesScope scope(device, {.blend = true});
        DrawQuad2DAlpha(device, x, 0, 16, 16, 0, 0, 1, 1, r, g, b, 0.5f);
    };
    ClearTargetBlack(device);
    device.statistics = {};
    blended(0, 1, 0, 0);
    blended(16, 0, 1, 0);
    EXPECT_EQ(device.statistics.draws, 0);
    EXPECT_TRUE(device.drawStates.pipeline.depthTest);
    SetRenderState(device, renderBlend, blendOff);
    Square(8, 0, 0, 0, 1); // opaque, over both
    Flush2DBatch(device);
    EXPECT_EQ(device.statistics.draws, 2);
    EXPECT_EQ(At(2, 2)[0], 127);
    EXPECT_EQ(At(30, 2)[1], 127);
    EXPECT_EQ(At(12, 2), blue);

    blended(0, 1, 1, 1);
    ClearTargetBlack(device); // comes after the quad
    EXPECT_EQ(Drawn(2, 2), noPixel);
}

TEST_F(Batches, ThickLinesHaveTheirEnds) {
    MakeTexture(whiteTexture, {255, 255, 255, 255});
    ClearTargetBlack(device);
    DrawThickLine2D(device, {.from = {20, 32},
                             .to = {44, 32},
                             .fromHalfWidth = 2,
                             .toHalfWidth = 8,
                             .color = {1, 0, 0, 1}});
    EXPECT_EQ(Drawn(18, 32), red);
    EXPECT_EQ(Drawn(16, 32), noPixel);
    EXPECT_EQ(Drawn(50, 32), red);
    EXPECT_EQ(Drawn(50, 38), noPixel); // the corner is round
    DrawThickLine2D(device, {.from = {8, 8}, .to = {8, 8}, .fromHalfWidth = 4, .toHalfWidth = 4});
    EXPECT_EQ(Drawn(8, 8), white); // a line without length is a dot
}
