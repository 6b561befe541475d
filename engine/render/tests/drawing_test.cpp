#include <cmath>

#include "engine/render/builtin_textures.h"
#include "engine/render/tests/device_test.h"

namespace {

constexpr int texturedFlags = bufferPosition | bufferColor | bufferMap;
constexpr int litFlags = bufferPosition | bufferNormal | bufferMap;

const Pixel noPixel{0, 0, 0, 0};
const Pixel white{255, 255, 255, 255};
const Pixel red{255, 0, 0, 255};
const Pixel green{0, 255, 0, 255};

// The pixels of a pass are this colour; render states follow.
std::string PassText(int pass, const std::string& color, const std::string& states) {
    return "[PASS" + std::to_string(pass) + "] [POSITION] oPos = iPos; [SHADER] Out = vec4(" +
           color + "); [RENDER_STATE] " + states + " ";
}

std::string EffectText(const std::string& passes) {
    return "[VERTEXFORMAT] XYZ DIFFUSE [DEFINES] CONST zero; [TECHNIQUE] Model3 " + passes +
           "[END]\n";
}

class Drawing : public DeviceTest {
protected:
    std::shared_ptr<VertexBuffer> FullScreen(int flags = texturedFlags, float depth = 0) {
        return MakeRectangle(device, flags, -1, 1, 1, -1, depth);
    }

    void DrawColor(const std::string& color, const std::string& states = "") {
        Draw(device, *FullScreen(), MakeEffect(EffectText(PassText(0, color, states))).get());
    }
};

} // namespace

// The device's own effects, with everything at its defaults: x to the right, y up, seen from -z.
TEST_F(Drawing, BuffersWithoutEffectAreDrawn) {
    Draw(device, *MakeRectangle(device, bufferPosition | bufferColor, -1, 1, 0, 0));
    EXPECT_EQ(At(0, 0), white);
    EXPECT_EQ(At(31, 31), white);
    EXPECT_EQ(At(32, 31), noPixel);
    EXPECT_EQ(At(31, 32), noPixel);

    MakeTexture(3, {255, 0, 0, 255});
    SetCurrentTexture(device, 3);
    Draw(device, *MakeRectangle(device, texturedFlags, 0, 0, 1, -1));
    EXPECT_EQ(At(63, 63), red);
    SetCurrentTexture(device, 4); // there is none, and the last one doesn't stay
    Draw(device, *MakeRectangle(device, texturedFlags, 0, 0, 1, -1));
    EXPECT_EQ(At(63, 63), noPixel);
}

// A face that looks at the eye is drawn, its back is not; up is -y.
TEST_F(Drawing, WorldsAreSeenUprightAndFromOutside) {
    SetProjectionFov(device, 90);
    SetViewMatrix(device, Mat4());
    SetWorldMatrix(device, Mat4());
    Draw(device, *MakeRectangle(device, texturedFlags, -1, -1, 0, 0, 1));
    EXPECT_EQ(At(0, 0), noPixel); // no texture: transparent black
    const auto upperLeft = MakeRectangle(device, bufferPosition | bufferColor, -1, -1, 0, 0, 1);
    Draw(device, *upperLeft);
    EXPECT_EQ(At(1, 1), white);
    EXPECT_EQ(At(33, 33), noPixel);
    ClearTargetBlack(device);
    Mat4 turned;
    Mat4RotateEulerDegrees(turned, 0, 180, 0);
    Mat4Translate(turned, 0, 0, 2);
    SetWorldMatrix(device, turned); // now at the upper right
    Draw(device, *upperLeft);
    EXPECT_EQ(At(62, 1), noPixel);
    SetRenderState(device, renderCull, cullFront);
    Draw(device, *upperLeft);
    EXPECT_EQ(At(62, 1), white);
}

// Each pass has its own shaders and states, however often the effect is drawn, and leaves nothing
// behind for others.
TEST_F(Drawing, PassesKeepTheirStatesToThemselves) {
    const auto effect = MakeEffect(
        EffectText(PassText(0, "1,0,0,1", "Blend False") +
                   PassText(1, "0,1,0,1", "Blend True SrcBlend One DstBlend One Cull None")));
    const auto buffer = FullScreen();
    for (int time = 0; time < 2; time++) {
        Draw(device, *buffer, effect.get());
        EXPECT_EQ(At(5, 5), (Pixel{255, 255, 0, 255}));
    }
    SetRenderState(device, renderTarget, passStencil);
    Draw(device, *buffer);
    EXPECT_EQ(At(5, 5), (Pixel{255, 255, 0, 255})); // nothing is seen of it
    SetRenderState(device, renderTarget, passRender);
    // A pass that only marks the stencil hides itself, not the next one.
    const auto marking =
        MakeEffect(EffectText(PassText(0, "1,0,0,1", "RenderTarget TwoSided ZBias Offset_7") +
                              PassText(1, "0,1,0,1", "RenderTarget Render")));
    Draw(device, *buffer, marking.get());
    EXPECT_EQ(At(5, 5), green);
    DrawColor("0,0,1,1");
    EXPECT_EQ(At(5, 5), (Pixel{0, 0, 255, 255}));
    Draw(device, *MakeRectangle(device, texturedFlags, 1, 1, -1, -1), effect.get()); // from behind
    EXPECT_EQ(At(5, 5), (Pixel{0, 255, 255, 255})); // only the second pass draws both sides
}

// Over (0.4, 0.8, 0.2, 0.6), with (0.5, 0.25, 1, 0.2) on top.
TEST_F(Drawing, BlendModes) {
    struct Case {
        int value;
        std::array<float, 4> expected;
    };
    const Case cases[] = {{blendOff, {0.5f, 0.25f, 1, 0.2f}},
                          {blendAlpha, {0.42f, 0.69f, 0.36f, 0.52f}},
                          {blendAlphaAdd, {0.5f, 0.85f, 0.4f, 0.64f}},
                          {blendMultiply, {0.2f, 0.2f, 0.2f, 0.12f}},
                          {blendInverseAlpha, {0.48f, 0.36f, 0.84f, 0.28f}},
                          {blendAdd, {0.9f, 1, 1, 0.8f}}};
    for (const Case& c : cases) {
        ClearTarget(device, 0.4f, 0.8f, 0.2f, 0.6f);
        SetRenderState(device, renderBlend, c.value);
        DrawColor("0.5,0.25,1,0.2");
        const Pixel pixel = At(0, 0);
        for (int i = 0; i < 4; i++) {
            EXPECT_NEAR(pixel[i], 255 * c.expected[i], 1.01) << c.value << ' ' << i;
        }
    }
}

// The light shines straight on the face from far away, so the face has its colour.
TEST_F(Drawing, LitBuffersTakeTheNearestLights) {
    MakeTexture(0, {255, 255, 255, 255});
    SetCurrentTexture(device, 0);
    device.ambientColor = {0.2f, 0, 0};
    const auto add = [this](int light, float z, const Vec3& color) {
        device.lights[light] = {.position = {0, 0, z}, .color = color, .active = true};
        device.activeLights.push_back(light);
    };
    const auto buffer = FullScreen(litFlags);
    Draw(device, *buffer); // lighting is off
    EXPECT_EQ(At(8, 8), noPixel);
    SetRenderState(device, renderLighting, 1);
    Draw(device, *buffer);
    EXPECT_EQ(At(8, 8), (Pixel{51, 0, 0, 255}));
    add(5, -1000, {0.4f, 0, 0.2f});
    Draw(device, *buffer);
    EXPECT_EQ(At(8, 8), (Pixel{102, 0, 51, 255}));
    for (int i = 6; i < 14; i++) { // eight nearer ones put out the first
        add(i, -900, {0, 0.1f, 0});
    }
    Draw(device, *buffer);
    EXPECT_EQ(At(8, 8), (Pixel{51, 204, 0, 255}));
}

// A wall at depth 0.5 and a box around a part of it. Whatever lies inside the box is counted.
TEST_F(Drawing, ShadowVolumesCountWhatTheyContain) {
    const auto box = std::make_shared<VertexBuffer>();
    VertexBufferSetDevice(*box, device);
    box->flags = litFlags | bufferShadowVolume;
    ASSERT_TRUE(VertexBufferAllocate(*box, 8, 36));
    const auto place = [&](float nearDepth) {
        VertexBufferLock(*box);
        for (int i = 0; i < 8; i++) {
            VertexBufferSetPosition(
                *box, i, {i & 1 ? 0.5f : -0.5f, i & 2 ? 0.5f : -0.5f, i & 4 ? 0.9f : nearDepth});
        }
        VertexBufferUnlock(*box);
    };
    // Corners of each side, clockwise from outside.
    constexpr int sides[6][4] = {{0, 2, 3, 1}, {4, 5, 7, 6}, {0, 4, 6, 2},
                                 {1, 3, 7, 5}, {0, 1, 5, 4}, {2, 6, 7, 3}};
    VertexBufferCreateIndexResource(*box);
    for (int i = 0; i < 6; i++) {
        const auto& [a, b, c, d] = sides[i];
        VertexBufferSetTriangle(*box, 2 * i, a, b, c);
        VertexBufferSetTriangle(*box, 2 * i + 1, a, c, d);
    }
    VertexBufferUnlockIndices(*box);

    struct Case {
        int variant;     // of renderShadowVolumes
        float nearDepth; // of the box
        bool isShadowed;
    };
    // A box that starts behind the eye has no front: only counting by depth failures sees it.
    for (const Case& c : {Case{0x4D, 0.1f, true}, Case{0x4C, 0.1f, true}, Case{0x4C, -0.5f, true},
                          Case{0x4D, 0.6f, false}, Case{0x4C, 0.6f, false}}) {
        ClearTargetBlack(device);
        place(c.nearDepth);
        SetRenderState(device, renderShadowVolumes, c.variant);
        Draw(device, *FullScreen(bufferPosition | bufferColor, 0.5f));
        Draw(device, *box);
        EXPECT_EQ(At(32, 32), white); // nothing was seen of the box
        SetRenderState(device, renderStencil, stencilNotZero);
        DrawColor("1,0,0,1", "ZBuffer False");
        SetRenderState(device, renderStencil, stencilOff);
        EXPECT_EQ(At(32, 32), c.isShadowed ? red : white) << c.variant << ' ' << c.nearDepth;
        EXPECT_EQ(At(8, 8), white);
    }
}

TEST_F(Drawing, RangesTakeTheirTexturesAndGroups) {
    MakeTexture(12, {255, 0, 0, 255});
    MakeTexture(13, {0, 255, 0, 128});
    device.textureBase = 10;
    const auto buffer = FullScreen();
    buffer->drawFilterOn = true;
    buffer->drawRanges = {{.indexStart = 0, .indexEnd = 3, .texture = 2},
                          {.indexStart = 3, .indexEnd = 6, .texture = 3, .blendGroup = 2}};
    const auto drawn = [&] {
        ClearTargetBlack(device);
        Draw(device, *buffer);
        return std::pair(At(60, 5), At(5, 60)); // of the first and the second triangle
    };
    const Pixel halfGreen{0, 128, 0, 64};
    EXPECT_EQ(drawn(), std::pair(red, halfGreen));
    SetRenderState(device, renderBlendGroups, 0x42); // only the opaque ones
    EXPECT_EQ(drawn(), std::pair(red, noPixel));
    SetRenderState(device, renderBlendGroups, 0x43);
    EXPECT_EQ(drawn(), std::pair(noPixel, halfGreen));
    SetRenderState(device, renderBlendGroups, 0x41);

    const DrawHook hook{[](VertexBuffer& effect, int texture, int, int) {
        SetEffectTexture(&effect, "Tex", 12);
        return texture == 3;
    }};
    SetCurrentDrawHook(device, &hook);
    EXPECT_EQ(drawn(), std::pair(noPixel, red));
    SetCurrentDrawHook(device, nullptr);

    buffer->drawRanges[0].rangeId = 7;
    EXPECT_EQ(drawn(), std::pair(noPixel, halfGreen));
    SetCurrentRangeId(device, 7);
    EXPECT_EQ(drawn(), std::pair(red, noPixel));
    buffer->drawRanges[1].texture = -1; // hides the whole buffer
    EXPECT_EQ(drawn(), std::pair(noPixel, noPixel));
}

// An effect names parameters, and draws fill them from ranges and stages.
TEST_F(Drawing, NamedTexturesFollowRangesAndStages) {
    MakeTexture(1, {255, 0, 0, 255});
    MakeTexture(2, {0, 255, 0, 255});
    const auto effect = MakeEffect(
        "[VERTEXFORMAT] XYZ DIFFUSE TEX0 [DEFINES] TEXTURE Base; "
        "TEXTURE Extra; [TECHNIQUE] Model3 [PASS0] "
        "[POSITION] oPos = iPos; [MAPPING0] oTexture0.xy = iTexture0.xy; "
        "[SHADER] a = sample(0,Tex0); b = sample(1,Tex0); Out = a + b; "
        "[RENDER_STATE] Texture[0] Base Texture[1] Extra [END]");
    SetEffectTextureName(*effect, "Base", 1);
    SetEffectTextureName(*effect, "Extra", 8);
    SetTextureStage(device, 2, 2);
    const auto buffer = FullScreen();
    buffer->drawFilterOn = true;
    buffer->drawRanges = {{.indexStart = 0, .indexEnd = 6, .texture = 1}};
    Draw(device, *buffer, effect.get());
    EXPECT_EQ(At(1, 1), (Pixel{255, 255, 0, 255}));

    EnsureBuiltInTextures(device);
    buffer->drawRanges[0].texture = 5; // faces without a picture are white
    SetTextureStage(device, 2, 6);     // what a stage lacks adds nothing
    Draw(device, *buffer, effect.get());
    EXPECT_EQ(At(1, 1), white);
    device.textureBase = 1; // nothing glows by itself
    ClearTargetBlack(device);
    Draw(device, *buffer, effect.get());
    EXPECT_EQ(At(1, 1), noPixel);
}

TEST_F(Drawing, TargetsAreTextures) {
    device.renderTargetsEnabled = true;
    ASSERT_TRUE(CreateRenderTarget(device, 2, 16, 8));
    SetRenderState(device, renderTarget, firstRenderTargetId + 2);
    ClearTarget(device, 0, 1, 0, 1);
    Draw(device, *MakeRectangle(device, bufferPosition | bufferColor, -1, 1, 0, 0));
    EXPECT_EQ(At(7, 3), white);
    EXPECT_EQ(At(8, 4), green);
    SetRenderState(device, renderTarget, screenTargetId);
    SetCurrentTexture(device, RenderTargetTextureIndex(firstRenderTargetId + 2));
    Draw(device, *FullScreen());
    EXPECT_EQ(At(8, 8), white);
    EXPECT_EQ(At(48, 48), green);
    ReleaseRenderTarget(device, 2); // the effect still holds its picture
    SetCurrentTexture(device, -3);
    Draw(device, *FullScreen());
    EXPECT_EQ(At(48, 48), noPixel);
}

// Draws see a buffer as it was when they were called, and later frames see its last content.
TEST_F(Drawing, BuffersChangeBetweenDraws) {
    for (const int storage : {0, int{bufferStatic}, int{bufferEveryFrame}}) {
        ClearTargetBlack(device);
        const auto buffer =
            MakeRectangle(device, bufferPosition | bufferColor | storage, -1, 1, 0, 0);
        Draw(device, *buffer);
        VertexBufferLock(*buffer);
        for (int i = 0; i < 4; i++) {
            VertexBufferSetColor(*buffer, i, 1, 0, 0, 1);
            VertexBufferSetPositionXYZ(*buffer, i, i == 1 || i == 2 ? 1.0f : 0.0f,
                                       i >= 2 ? -1.0f : 0.0f, 0);
        }
        VertexBufferUnlock(*buffer);
        Draw(device, *buffer);
        EXPECT_EQ(At(8, 8), white) << storage;
        EXPECT_EQ(At(48, 48), red) << storage;
        PresentFrame(device);
        BeginFrame(device);
        ClearTargetBlack(device);
        Draw(device, *buffer);
        EXPECT_EQ(At(8, 8), noPixel) << storage;
        EXPECT_EQ(At(48, 48), red) << storage;
    }
}

// Half way between two keys of a morphing buffer.
TEST_F(Drawing, MorphKeysAreBlended) {
    const auto buffer = std::make_shared<VertexBuffer>();
    VertexBufferSetDevice(*buffer, device);
    buffer->flags = litFlags | bufferMorph | bufferObjectKeys;
    ASSERT_TRUE(VertexBufferAllocateKeys(*buffer, 3, 3, 2));
    const auto fill = [&](float right) {
        VertexBufferSetPosition(*buffer, 0, {-1, 1, 0});
        VertexBufferSetPosition(*buffer, 1, {right, 1, 0});
        VertexBufferSetPosition(*buffer, 2, {-1, -3, 0});
    };
    for (int key = 0; key < 2; key++) {
        VertexBufferLockKey(*buffer, key);
        fill(key == 0 ? -0.5f : 1.5f);
        VertexBufferUnlockKey(*buffer);
    }
    VertexBufferCreateIndexResource(*buffer);
    VertexBufferSetTriangle(*buffer, 0, 0, 1, 2);
    VertexBufferUnlockIndices(*buffer);
    buffer->firstMorphKey = 0;
    buffer->secondMorphKey = 1;
    buffer->interpolant = 0.5f; // the corner stands at 0.5: column 48 of row 0
    MakeTexture(0, {255, 255, 255, 255});
    SetCurrentTexture(device, 0);
    device.ambientColor = {1, 1, 1};
    SetRenderState(device, renderLighting, 1);
    Draw(device, *buffer);
    EXPECT_EQ(At(46, 0), white);
    EXPECT_EQ(At(49, 0), noPixel);
}

// The same frame gives the same pixels after other things were drawn.
TEST_F(Drawing, FramesDontDependOnThoseBefore) {
    MakeTexture(0, {200, 100, 50, 128});
    const auto frame = [this] {
        BeginFrame(device);
        ClearTargetBlack(device);
        SetCurrentTexture(device, 0);
        Draw(device, *FullScreen());
        Draw(device, *MakeRectangle(device, bufferPosition | bufferColor, -1, 1, 0, 0, 0.5f));
        ImageBuffer image;
        EXPECT_TRUE(ReadBackBuffer(device, image));
        PresentFrame(device);
        return image.pixels;
    };
    const std::vector<uint8_t> first = frame();
    BeginFrame(device);
    DrawColor("1,1,0,1",
              "Blend True SrcBlend One DstBlend One Cull CW Stencil SET_ONE "
              "RenderTarget STENCIL ZBias OFFSET_3 ZBufferWrite FALSE");
    PresentFrame(device);
    EXPECT_EQ(frame(), first);
}

TEST_F(Drawing, CountsWhatIsDrawn) {
    BeginFrame(device);
    const auto buffer = FullScreen(bufferPosition | bufferColor);
    buffer->drawIndexCount = 3;
    Draw(device, *buffer);
    Draw(device, *buffer);
    EXPECT_EQ(device.statistics.vertices, 8);
    EXPECT_EQ(device.statistics.trianglesDrawn, 2);
    EXPECT_EQ(device.statistics.trianglesAllocated, 4);
    EXPECT_EQ(device.statistics.draws, 2);
    EXPECT_EQ(At(60, 5), white);
    EXPECT_EQ(At(5, 60), noPixel);
}
