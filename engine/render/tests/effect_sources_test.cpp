#include "engine/render/effect_sources.h"

#include "engine/render/tests/device_test.h"

namespace {

constexpr std::string_view tintSource =
    "[VERTEXFORMAT] XYZ DIFFUSE\n[DEFINES] MATRIX WORLD; VECTOR LIGHTPOS; VECTOR Move[3]; "
    "VECTOR More; PSVECTOR Tint;\n[TECHNIQUE] Model3 [PASS0]\n"
    "[POSITION] p = iPos *4 WORLD; oPos = p + Move[1] + LIGHTPOS;\n[SHADER] Out = Tint;\n[END]\n";

class EffectSourcesTest : public DeviceTest {
protected:
    Pixel DrawnWith(VertexBuffer& effect) {
        ClearTargetBlack(device);
        Draw(device, *MakeRectangle(device, bufferPosition | bufferColor, -1, 1, 0, 0), &effect);
        return At(8, 8);
    }
};

const Pixel noPixel{0, 0, 0, 0};
const Pixel red{255, 0, 0, 255};

} // namespace

TEST_F(EffectSourcesTest, ParametersAreSetByName) {
    const auto effect = MakeEffect(tintSource);
    SetEffectMatrix(effect.get(), "WORLD", Mat4());
    SetEffectVector4Values(effect.get(), "Tint", 1, 0, 0, 1);
    EXPECT_EQ(DrawnWith(*effect), red);

    // Elements of an array; those that don't exist touch nothing else.
    SetEffectArrayVector3(effect.get(), "Move", 1, {1, 0, 0});
    EXPECT_EQ(DrawnWith(*effect), noPixel);
    SetEffectArrayVector3(effect.get(), "Move", 1, {});
    for (const int element : {-1, 3, 1000000}) {
        SetEffectArrayVector(effect.get(), "Move", element, {5, 5, 5, 5});
    }
    SetEffectMatrix(effect.get(), "Tint", Mat4()); // of another kind
    SetEffectVector4Values(effect.get(), "Missing", 5, 5, 5, 5);
    EXPECT_EQ(DrawnWith(*effect), red);

    // The only vector with an L takes every name with an L; M stands for two.
    SetEffectVector3(effect.get(), "Light", 1, 0, 0);
    EXPECT_EQ(DrawnWith(*effect), noPixel);
    SetEffectVector3(effect.get(), "LIGHTPOS", 0, 0, 0);
    SetEffectVector3(effect.get(), "Mo", 1, 0, 0);
    EXPECT_EQ(DrawnWith(*effect), red);

    ResetEffectParameters(effect.get());
    EXPECT_EQ(DrawnWith(*effect), noPixel); // Tint is 0
    SetEffectVector4Values(effect.get(), "Tint", 1, 0, 0, 1);
    EXPECT_EQ(DrawnWith(*effect), red); // WORLD is the identity
    EXPECT_TRUE(EffectDeclaresParameter(*effect, "Tint"));
    EXPECT_FALSE(EffectDeclaresParameter(*effect, "tint"));
    SetEffectFloat(nullptr, "Tint", 1);
}

TEST_F(EffectSourcesTest, ErrorsNameTheLineAndKeepTheOldEffect) {
    struct Case {
        std::string_view from;
        std::string_view to;
        std::string_view text;
        int line;
    };
    const auto effect = MakeEffect(tintSource);
    SetEffectMatrix(effect.get(), "WORLD", Mat4());
    SetEffectVector4Values(effect.get(), "Tint", 1, 0, 0, 1);
    const Case cases[] = {
        {"Out = Tint", "Out = Tine", "Variable undefined in line : 4 : \"Out=Tine\" unknown", 4},
        // Only the shader compiler knows this word.
        {"VECTOR More", "VECTOR while", "Error in line (owner script) : 1\n", 1}};
    for (const Case& c : cases) {
        std::string source(tintSource);
        source.replace(source.find(c.from), c.from.size(), c.to);
        const std::optional<EffectFailure> failure = VertexBufferSetEffect(*effect, source);
        ASSERT_TRUE(failure) << c.to;
        EXPECT_EQ(failure->text.substr(0, c.text.size()), c.text);
        EXPECT_EQ(failure->line, c.line) << failure->text;
    }
    EXPECT_EQ(DrawnWith(*effect), red);
}

TEST_F(EffectSourcesTest, BuffersWithTheSameSourceShareTheirEffect) {
    auto first = MakeEffect(tintSource);
    EXPECT_NE(MakeEffect(tintSource)->effect, first->effect);
    device.autoCloneShaders = true;
    first = MakeEffect(tintSource);
    const auto second = MakeEffect(tintSource);
    const auto third = std::make_shared<VertexBuffer>();
    VertexBufferSetDevice(*third, device);
    VertexBufferShareEffect(*third, *second);
    EXPECT_EQ(second->effect, first->effect);
    EXPECT_EQ(third->effect, first->effect);
    SetEffectMatrix(first.get(), "WORLD", Mat4());
    SetEffectVector4Values(first.get(), "Tint", 1, 0, 0, 1);
    first = nullptr;
    EXPECT_EQ(DrawnWith(*second), red);
    const std::weak_ptr<EffectObject> effect = second->effect;
    VertexBufferRelease(*second);
    VertexBufferRelease(*third);
    EXPECT_TRUE(effect.expired());
    ResetEffectParameters(MakeEffect(tintSource).get()); // a new one
}

// A texture's size stays known when the other constants are reset.
TEST_F(EffectSourcesTest, TexelsFollowTheirTexture) {
    const auto effect = MakeEffect(
        "[VERTEXFORMAT] XYZ DIFFUSE [DEFINES] TEXTURE Tex; PSVECTOR TexTexels; [TECHNIQUE] Model3 "
        "[PASS0] [POSITION] oPos = iPos; [SHADER] Out = TexTexels; [END]");
    MakeTexture(0, {});
    SetEffectTexture(effect.get(), "Tex", 0);
    ResetEffectParameters(effect.get());
    EXPECT_EQ(DrawnWith(*effect), (Pixel{255, 255, 255, 255})); // 1 x 1
}

// A skeleton of 255 bones takes 1,020 registers, and other constants come behind it.
TEST_F(EffectSourcesTest, LargePalettes) {
    const auto effect = MakeEffect(
        "[VERTEXFORMAT] XYZ DIFFUSE [DEFINES] MATRIX PALETTE[255]; VECTOR Behind[9]; "
        "VECTOR Last; [TECHNIQUE] Model3 [PASS0] "
        "[POSITION] p = iPos *4 PALETTE[254]; oPos = p + Last; "
        "[SHADER] Out = vec4(1,0,0,1); [END]");
    EXPECT_EQ(DrawnWith(*effect), noPixel);
    SetEffectArray(effect.get(), "PALETTE", 254, Mat4());
    EXPECT_EQ(DrawnWith(*effect), red);
    SetEffectVector3(effect.get(), "Last", 1, 0, 0);
    EXPECT_EQ(DrawnWith(*effect), noPixel);
}
