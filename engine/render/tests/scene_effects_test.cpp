#include "engine/render/scene_effects.h"

#include <algorithm>

#include "engine/render/tests/device_test.h"
#include "engine/shader/effect_compiler.h"
#include "engine/shader/glsl_programs.h"
#include "engine/shader/tests/opengl_context.h"
#include "platform/files/program_folders.h"

namespace {

constexpr int wallFlags = bufferPosition | bufferNormal | bufferMap;
constexpr int wallTexture = 1;
constexpr int bumpTexture = 2;
constexpr float wallDistance = 2;

bool HasWord(std::string_view name, std::string_view word) {
    return ("_" + std::string(name) + "_").find("_" + std::string(word) + "_") != std::string::npos;
}

// The eye looks along z at a wall that fills the view.
class SceneEffectDrawing : public DeviceTest {
protected:
    void SetUp() override {
        DeviceTest::SetUp();
        device.renderTargetsEnabled = true;
        MakeTexture(wallTexture, {200, 100, 50, 255});
        LookFromEye();
    }

    void LookFromEye() {
        SetProjectionFov(device, 90);
        SetViewMatrix(device, Mat4());
        SetWorldMatrix(device, Mat4());
    }

    std::shared_ptr<VertexBuffer> Effect(std::string_view name) {
        return MakeEffect(SceneEffectSource(device.options.programFolder, name));
    }

    // As the effect needs it. Morphing it stands at the right place half way between its keys, with
    // bones after the second one moved it there.
    std::shared_ptr<VertexBuffer> Wall(std::string_view effect) {
        const bool isMorph = HasWord(effect, "MORPH");
        const bool isSkinned = HasWord(effect, "BUMP2") || HasWord(effect, "TREE");
        const bool isInsideOut = HasWord(effect, "BUMP2") || HasWord(effect, "PLAIN");
        auto wall = std::make_shared<VertexBuffer>();
        VertexBufferSetDevice(*wall, device);
        wall->flags = wallFlags | (isMorph ? bufferMorph | bufferObjectKeys : 0) |
                      (isSkinned ? bufferBones : 0);
        const auto fill = [&](float z) {
            for (int i = 0; i < 4; i++) {
                const bool right = i == 1 || i == 2;
                const bool down = i >= 2;
                VertexBufferSetPosition(*wall, i, {right ? 4.0f : -4.0f, down ? 4.0f : -4.0f, z});
                VertexBufferSetNormal(*wall, i, {0, 0, isInsideOut ? 1.0f : -1.0f});
                VertexBufferSetUV(*wall, i, right, down);
                VertexBufferSetBoneIndex(*wall, i, 0, 3);
                VertexBufferSetBoneWeight(*wall, i, 0, 0.5f);
                VertexBufferSetBoneIndex(*wall, i, 2, 254);
                VertexBufferSetBoneWeight(*wall, i, 2, 0.5f);
            }
        };
        if (isMorph) {
            EXPECT_TRUE(VertexBufferAllocateKeys(*wall, 4, 6, 2));
            for (int key = 0; key < 2; key++) {
                VertexBufferLockKey(*wall, key);
                fill(wallDistance + (key == 0 ? -1.0f : 1.0f));
                VertexBufferUnlockKey(*wall);
            }
            wall->firstMorphKey = 0;
            wall->secondMorphKey = 1;
        } else {
            EXPECT_TRUE(VertexBufferAllocate(*wall, 4, 6));
            VertexBufferLock(*wall);
            fill(isSkinned ? 0 : wallDistance);
            VertexBufferUnlock(*wall);
        }
        VertexBufferCreateIndexResource(*wall);
        VertexBufferSetTriangle(*wall, 0, 0, 1, 2);
        VertexBufferSetTriangle(*wall, 1, 0, 2, 3);
        VertexBufferUnlockIndices(*wall);
        return wall;
    }

    void SetPlace(VertexBuffer* effect) {
        SetEffectViewProj(effect, "VIEWPROJ");
        SetEffectMatrix(effect, "WORLD", Mat4());
        SetEffectMatrix(effect, "REFLEC", Mat4());
        SetEffectFloat(effect, "Interpolant", 0.5f);
        for (const int bone : {3, 254}) {
            Mat4 place;
            Mat4Translate(place, 0, 0, bone == 3 ? 0 : 2 * wallDistance);
            SetEffectArray(effect, "PALETTE", bone, place);
        }
        SetEffectTexture(effect, "Tex", wallTexture);
    }

    // A lamp at the eye, so that the middle of the wall gets 0.8 0.6 0.4 of it.
    void SetLamp(VertexBuffer* effect) {
        SetEffectConstant(effect, "Light", {});
        SetEffectConstant(effect, "Color", {0.8f, 0.6f, 0.4f});
        SetEffectFloat(effect, "Attenuation", wallDistance);
        SetEffectConstant(effect, "Range", {10, 7, 1 / 3.0f});
        SetEffectConstant(effect, "LightDir", {0, 0, -1});
        SetEffectConstant(effect, "LIGHTPOS", {});
        SetEffectConstant(effect, "MULTI", {0.00125f, 10, 0.00025f});
        SetEffectConstant(effect, "FALLOFF", {0.042f, 0.042f, 0.042f});
    }

    // The lamp's maps, all of the same view: the first with the object, the others empty.
    void DrawShadowMaps(VertexBuffer* effect, VertexBuffer* object) {
        constexpr int size = 128;
        for (int map = 0; map < 4; map++) {
            if (device.renderTargets[map].target == nullptr) {
                ASSERT_TRUE(CreateRenderTarget(device, map, size, size));
            }
            SetRenderState(device, renderTarget, firstRenderTargetId + map);
            ClearTarget(device, 1, 1, 1, 1);
            SetPerspectiveFov(device, 135, 1);
            SetViewMatrix(device, Mat4());
            if (object != nullptr && map == 0) {
                const auto caster = Effect("SHADOWZBUFFER");
                SetPlace(caster.get());
                SetLamp(caster.get());
                Draw(device, *object, caster.get());
            }
            const std::string number = std::to_string(map + 1);
            for (const std::string& ending : {number, std::string(map == 0 ? "" : number)}) {
                SetEffectViewProj(effect, "REF" + ending);
                SetEffectTexture(effect, "Shd" + ending, -1 - map);
            }
        }
        SetRenderState(device, renderTarget, screenTargetId);
        LookFromEye();
    }

    void ExpectPixel(int x, int y, const Pixel& expected) {
        const Pixel pixel = At(x, y);
        for (int i = 0; i < 3; i++) {
            EXPECT_NEAR(pixel[i], expected[i], 2) << x << ' ' << y << ' ' << "RGB"[i];
        }
    }
};

const Pixel litWall{160, 60, 20, 255};
const Pixel darkWall{0, 0, 0, 0};

} // namespace

TEST_F(SceneEffectDrawing, AllCompile) {
    std::array<int, 4> counts{}; // that each shading method needs
    for (const SceneEffect& effect : SceneEffects()) {
        SCOPED_TRACE(effect.name);
        for (int method = effect.shadingMethod; method < 4; method++) {
            counts[method]++;
        }
        const auto buffer = Effect(effect.name);
        ASSERT_NE(buffer->effect, nullptr);
        for (const SceneEffectTexture& texture : SceneEffectTextures(effect.name, false)) {
            const bool isKnown = FindEffectParameter(*buffer->effect, texture.name) != nullptr;
            EXPECT_TRUE(isKnown || HasWord(effect.name, "FLAT")) << texture.name;
        }
    }
    EXPECT_EQ(counts, (std::array{44, 56, 94, 128}));
}

// However its vertices move and whatever shadows the effect knows, a surface in the light looks the
// same.
TEST_F(SceneEffectDrawing, LitSurfacesLookAlike) {
    MakeTexture(3, {255, 255, 255, 255});
    int tested = 0;
    for (const SceneEffect& each : SceneEffects()) {
        const std::string_view name = each.name;
        const bool isLit = HasWord(name, "BUMPWO") || HasWord(name, "BUMP2") ||
                           HasWord(name, "EMPTY") || HasWord(name, "PLAIN");
        if (!isLit || HasWord(name, "AMB")) {
            continue;
        }
        SCOPED_TRACE(name);
        const auto effect = Effect(name);
        DrawShadowMaps(effect.get(), nullptr);
        SetPlace(effect.get());
        SetLamp(effect.get());
        SetEffectConstant(effect.get(), "Radius", {0.5f, -0.5f, 0});
        SetEffectTexture(effect.get(), "Spot", 3);
        ClearTargetBlack(device);
        Draw(device, *Wall(name), effect.get());
        ExpectPixel(32, 32, litWall);
        tested++;
    }
    EXPECT_EQ(tested, 70);
}

// Straight on the wall from 2 units away unless the lamp moves.
TEST_F(SceneEffectDrawing, LampsWeakenWithDistance) {
    struct Case {
        Vec3 lamp;
        float attenuation;
        float range; // the light fades from 0.7 of it on
        float power;
    };
    const auto effect = Effect("EFFECT_SCRIPT_BUMPWO_BASIC");
    SetPlace(effect.get());
    SetLamp(effect.get());
    const auto wall = Wall("");
    for (const Case& c :
         {Case{{0, 0, 0}, 2, 10, 1}, Case{{0, 0, 0}, 1, 10, 0.5f}, Case{{0, 0, -2}, 2, 10, 0.5f},
          Case{{0, 0, 0}, 2, 2.5f, 2 / 3.0f}, Case{{0, 0, 0}, 2, 1.9f, 0},
          // At 45 degrees, 2 * sqrt(2) away
          Case{{0, -2, 0}, 2, 10, 0.5f}, Case{{0, 0, 4}, 2, 10, 0}}) {
        SCOPED_TRACE(testing::Message() << c.lamp.y << ' ' << c.lamp.z << ' ' << c.range);
        const float full = 0.7f * c.range;
        SetEffectConstant(effect.get(), "Light", c.lamp);
        SetEffectFloat(effect.get(), "Attenuation", c.attenuation);
        SetEffectConstant(effect.get(), "Range", {c.range, full, 1 / (c.range - full)});
        ClearTarget(device, 0.2f, 0, 0, 1); // the light is added
        Draw(device, *wall, effect.get());
        ExpectPixel(32, 32,
                    {51 + static_cast<int>(160 * c.power), static_cast<int>(60 * c.power),
                     static_cast<int>(20 * c.power), 0});
    }
}

// What stands before the lamp hides it from the left half of the wall.
TEST_F(SceneEffectDrawing, ShadowsFallWhereTheLampIsHidden) {
    constexpr int left = 8;
    constexpr int right = 55;
    const auto object = MakeRectangle(device, wallFlags, -1, -1, 0, 1, 1);
    for (const std::string_view name :
         {"EFFECT_SCRIPT_BUMPWO_D_ONE", "EFFECT_SCRIPT_BUMPWO_D_ONE_SOFT",
          "EFFECT_SCRIPT_BUMPWO_ONE", "EFFECT_SCRIPT_BUMPWO_FOURTY",
          "EFFECT_SCRIPT_BUMPWO_FOURTY_SOFT", "EFFECT_SCRIPT_BUMPWO_SPOT",
          "EFFECT_SCRIPT_BUMPWO_SPOT_SOFT"}) {
        SCOPED_TRACE(name);
        const auto effect = Effect(name);
        DrawShadowMaps(effect.get(), object.get());
        SetPlace(effect.get());
        SetLamp(effect.get());
        ClearTargetBlack(device);
        Draw(device, *Wall(name), effect.get());
        ExpectPixel(left, 32, darkWall);
        // The sun shines straight everywhere. There the lamp is 2.48 away, at a cosine of 0.81.
        ExpectPixel(right, 32, HasWord(name, "D") ? litWall : Pixel{104, 39, 13, 0});
    }

    // The other way to draw them: marks in the stencil, and surfaces drawn anew without the light.
    for (const std::string_view name : {"SHADOWMAPPING4", "SHADOWMAPPING1"}) {
        SCOPED_TRACE(name);
        const auto effect = Effect(name);
        DrawShadowMaps(effect.get(), object.get());
        SetPlace(effect.get());
        SetLamp(effect.get());
        ClearTargetBlack(device);
        SetRenderState(device, renderTarget, passStencil);
        SetRenderState(device, renderStencil, stencilSetOne);
        Draw(device, *Wall(name), effect.get());
        ExpectPixel(left, 32, darkWall);
        SetRenderState(device, renderTarget, passRender);
        SetRenderState(device, renderStencil, stencilNotZero);
        const auto flat = Effect("EFFECT_SCRIPT_FLAT");
        SetPlace(flat.get());
        Draw(device, *Wall(""), flat.get());
        SetRenderState(device, renderStencil, stencilOff);
        ExpectPixel(left, 32, {200, 100, 50, 0});
        ExpectPixel(right, 32, darkWall);
    }
    const auto ambient = Effect("EFFECT_SCRIPT_AMBIENT_ONE");
    DrawShadowMaps(ambient.get(), object.get());
    SetPlace(ambient.get());
    SetLamp(ambient.get());
    SetEffectConstant(ambient.get(), "Ambient", {0.5f, 0.5f, 0.5f});
    ClearTarget(device, 1, 1, 1, 1);
    Draw(device, *Wall(""), ambient.get());
    ExpectPixel(left, 32, {100, 50, 25, 0});
    ExpectPixel(right, 32, {255, 255, 255, 0});
}

// A surface that lies at a slant to the light doesn't throw shadows on itself.
TEST_F(SceneEffectDrawing, SlantsDontShadowThemselves) {
    const Vec3 across = {0.4f, 0, 0.9165f};
    const Vec3 normal = {across.z, 0, -across.x};
    const auto slant = MakeRectangle(device, wallFlags, -2, -4, 2, 4);
    VertexBufferLock(*slant);
    for (int i = 0; i < 4; i++) {
        const float side = i == 1 || i == 2 ? 2 : -2;
        const Vec3 middle = {0, i >= 2 ? 4.0f : -4.0f, 3};
        VertexBufferSetPosition(*slant, i, middle + across * side);
        VertexBufferSetNormal(*slant, i, normal);
    }
    VertexBufferUnlock(*slant);
    const auto draw = [&](std::string_view name) {
        const auto effect = Effect(name);
        DrawShadowMaps(effect.get(), slant.get());
        SetPlace(effect.get());
        SetLamp(effect.get());
        ClearTargetBlack(device);
        Draw(device, *slant, effect.get());
        ImageBuffer picture;
        EXPECT_TRUE(ReadTarget(device, CurrentTarget(device), picture));
        return picture.pixels;
    };
    const std::vector<uint8_t> lit = draw("EFFECT_SCRIPT_BUMPWO_BASIC");
    EXPECT_GT(std::ranges::max(lit), 50);
    for (const std::string_view name :
         {"EFFECT_SCRIPT_BUMPWO_ONE", "EFFECT_SCRIPT_BUMPWO_FOURTY",
          "EFFECT_SCRIPT_BUMPWO_ONE_SOFT", "EFFECT_SCRIPT_BUMPWO_FOURTY_SOFT"}) {
        EXPECT_EQ(draw(name), lit) << name;
    }
}

// A face that rises towards the light, almost along its rays, leaves the ground at its foot lit.
TEST_F(SceneEffectDrawing, SteepFacesDontShadowTheirFoot) {
    constexpr int foot = 47; // the pixel
    const auto steep = MakeRectangle(device, wallFlags, 0, -4, 1, 4);
    VertexBufferLock(*steep);
    for (int i = 0; i < 4; i++) {
        const Vec3 place = i == 1 || i == 2 ? Vec3{0.96f, 0, wallDistance} : Vec3{0.19f, 0, 0.5f};
        VertexBufferSetPosition(*steep, i, place + Vec3{0, i >= 2 ? 4.0f : -4.0f, 0});
    }
    VertexBufferUnlock(*steep);
    const auto draw = [&](std::string_view name) {
        const auto effect = Effect(name);
        DrawShadowMaps(effect.get(), steep.get());
        SetPlace(effect.get());
        SetLamp(effect.get());
        ClearTargetBlack(device);
        Draw(device, *Wall(name), effect.get());
        return At(foot, 32);
    };
    const Pixel lit = draw("EFFECT_SCRIPT_BUMPWO_BASIC");
    EXPECT_GT(lit[0], 50);
    for (const std::string_view name :
         {"EFFECT_SCRIPT_BUMPWO_ONE", "EFFECT_SCRIPT_BUMPWO_FOURTY"}) {
        EXPECT_EQ(draw(name), lit) << name;
    }
}

// The bump map rises to its right, or downwards. Light from the side that the slope faces makes the
// surface brighter, however the map lies on it.
TEST_F(SceneEffectDrawing, ReliefFacesTheLight) {
    struct Case {
        std::array<uint8_t, 4> slope;
        bool mirrored; // the map, from right to left
        Vec3 brighter; // towards the light
    };
    const auto effect = Effect("EFFECT_SCRIPT_BUMPWO_D_BASIC");
    SetPlace(effect.get());
    SetLamp(effect.get());
    const auto brightness = [&](VertexBuffer& wall, const Vec3& light) {
        SetEffectConstant(effect.get(), "LightDir", light);
        ClearTargetBlack(device);
        Draw(device, wall, effect.get());
        return At(32, 32)[0];
    };
    for (const Case& c : {Case{{204, 128, 229, 128}, false, {-1, 0, -1}},
                          Case{{204, 128, 229, 128}, true, {1, 0, -1}},
                          Case{{128, 52, 229, 128}, false, {0, -1, -1}},
                          Case{{128, 52, 229, 128}, true, {0, -1, -1}}}) {
        MakeTexture(bumpTexture, c.slope);
        SetEffectTexture(effect.get(), "Bump", bumpTexture);
        const auto wall = MakeRectangle(device, wallFlags, -4, -4, 4, 4, wallDistance);
        VertexBufferLock(*wall);
        for (int i = 0; i < 4; i++) {
            VertexBufferSetUV(*wall, i, (i == 1 || i == 2) != c.mirrored, i >= 2);
        }
        VertexBufferUnlock(*wall);
        const Vec3 darker = {-c.brighter.x, -c.brighter.y, c.brighter.z};
        EXPECT_GT(brightness(*wall, c.brighter), 1.5f * brightness(*wall, darker));
    }
}

// Saving and baking give flat maps to textures that have none.
TEST_F(SceneEffectDrawing, FlatBumpMapIsAsNone) {
    const auto effect = Effect("EFFECT_SCRIPT_BUMPWO_BASIC");
    SetPlace(effect.get());
    SetLamp(effect.get());
    const auto wall = MakeRectangle(device, wallFlags, -4, -4, 4, 4, wallDistance);
    const auto draw = [&] {
        ClearTargetBlack(device);
        Draw(device, *wall, effect.get());
        return std::array{At(32, 32), At(20, 32), At(32, 40)};
    };
    const auto without = draw();
    MakeTexture(bumpTexture, {128, 128, 254, 96});
    SetEffectTexture(effect.get(), "Bump", bumpTexture);
    EXPECT_EQ(draw(), without);
}

// Their time begins anew after 7100 seconds, and speeds can have fractions.
TEST_F(SceneEffectDrawing, WavesDontJump) {
    constexpr std::array<uint8_t, 16> slopes = {204, 128, 229, 128, 52,  60, 229, 128,
                                                90,  204, 229, 128, 160, 40, 229, 128};
    CreateTexture(device, bumpTexture, 2, 2, slopes, 2, 2, 0);
    const auto effect = Effect("EFFECT_SCRIPT_WATER_AMB_BUMP");
    SetPlace(effect.get());
    SetEffectTexture(effect.get(), "Tex", bumpTexture);
    SetEffectTexture(effect.get(), "Bump", bumpTexture);
    SetEffectVector4Values(effect.get(), "Color", 1, 1, 1, 0);
    SetEffectVector4Values(effect.get(), "PARAMS", 0.5f, 0.5f, 0.5f, 0.5f);
    SetEffectVector4Values(effect.get(), "PARAMS2", 8.3f, 1, 5.7f, 5);
    SetEffectVector4Values(effect.get(), "PARAMS3", 3.4f, 2, 1.6f, 10);
    const auto wall = MakeRectangle(device, wallFlags, -4, -4, 4, 4, wallDistance);
    const auto change = [&](float seconds) {
        int difference = 0;
        std::array<Pixel, 64> before{};
        for (const float time : {0.0f, seconds}) {
            SetEffectConstant(effect.get(), "SCALE", {0.5f, -0.5f, time});
            ClearTargetBlack(device);
            Draw(device, *wall, effect.get());
            for (int x = 0; x < 64; x++) {
                difference += std::abs(At(x, 32)[0] - before[x][0]) * (time > 0);
                before[x] = At(x, 32);
            }
        }
        return difference;
    };
    EXPECT_GT(change(7), 500);
    EXPECT_LT(change(7100), 100);
}

// A quarter of the view wide, and only where its picture is.
TEST_F(SceneEffectDrawing, PointsShowTheirPicture) {
    constexpr std::array<uint8_t, 8> topHalf = {255, 255, 255, 255, 255, 255, 255, 0};
    CreateTexture(device, 4, 1, 2, topHalf, 1, 2, 0);
    SetRenderState(device, renderCull, cullNone);
    const auto point =
        MakeRectangle(device, bufferPosition | bufferColor | bufferMap, 0, 0, 0, 0, 2);
    for (const std::string_view name : {"POINTCLOUD", "POINTCLOUD_SM1", "POINTCLOUD_SM4"}) {
        SCOPED_TRACE(name);
        const auto effect = Effect("EFFECT_SCRIPT_SHADER_" + std::string(name));
        DrawShadowMaps(effect.get(), nullptr);
        SetPlace(effect.get());
        SetLamp(effect.get());
        SetEffectConstant(effect.get(), "PSIZE", {1, 1, 0});
        SetEffectTexture(effect.get(), "Tex", 4);
        ClearTargetBlack(device);
        Draw(device, *point, effect.get());
        ExpectPixel(32, 26, {204, 153, 102, 0});
        ExpectPixel(32, 38, darkWall);
        ExpectPixel(32, 20, darkWall);
    }
}

// The edge of a white area becomes grey, by as many pixels as its steps are long.
TEST_F(SceneEffectDrawing, BlurSpreadsEdges) {
    std::vector<uint8_t> picture(64 * 64 * 4);
    for (size_t i = 0; i < picture.size(); i++) {
        picture[i] = i / 4 % 64 < 32 ? 255 : 0;
    }
    CreateTexture(device, 4, 64, 64, picture, 64, 64, 0);
    const auto effect = Effect("EFFECT_SCRIPT_SHADER_DOF");
    SetEffectTexture(effect.get(), "Tex", 4);
    SetEffectMatrix(effect.get(), "PROJ", Mat4());
    const auto quad = MakeRectangle(device, bufferPosition | bufferColor | bufferMap, -1, 1, 1, -1);
    for (const float step : {0.0f, 2.0f}) {
        SetEffectVector4(effect.get(), "PARAMS", {0, step, 1, 0.25f});
        ClearTargetBlack(device);
        Draw(device, *quad, effect.get());
        EXPECT_EQ(At(20, 32)[0], 255);
        EXPECT_EQ(At(44, 32)[0], 0);
        EXPECT_NEAR(At(28, 32)[0], step == 0 ? 255 : 197, 2);
        EXPECT_NEAR(At(32, 32)[0], step == 0 ? 0 : 103, 2);
    }
}

// Players draw with the same effects.
TEST(SceneEffects, LinkInOpenGl) {
    const OpenGlContext context;
    ASSERT_EQ(context.error, "");
    const std::string folder = FindProgramFolders().program;
    for (const SceneEffect& each : SceneEffects()) {
        EffectCompilerState effect;
        ASSERT_TRUE(
            CompileEffectSource(effect, SceneEffectSource(folder, each.name), playerEffectFlags))
            << each.name;
        EXPECT_FALSE(effect.passes.empty());
        for (int pass = 0; pass < static_cast<int>(effect.passes.size()); pass++) {
            const OpenGlProgram program =
                LinkOpenGlProgram(WriteGlslVertexProgram(effect, pass).text,
                                  WriteGlslFragmentProgram(effect, pass).text);
            EXPECT_EQ(program.messages, "") << each.name;
        }
    }
}
