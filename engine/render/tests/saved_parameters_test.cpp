#include "engine/render/saved_parameters.h"

#include "engine/render/tests/device_test.h"

namespace {

class SavedParameters : public DeviceTest {};

// Draws show the sum of all parameters.
constexpr std::string_view source =
    "[VERTEXFORMAT] XYZ DIFFUSE [DEFINES] MATRIX Turn; VECTOR Scale; VECTOR Rows[4]; TEXTURE Tex; "
    "[TECHNIQUE] Model3 [PASS0] [POSITION] oPos = iPos *4 Turn; "
    "[DIFFUSE] a = Scale + Rows[1]; oDiffuse = a + Rows[3]; "
    "[MAPPING0] oTexture0.xy = iPos.xy; "
    "[SHADER] t = sample(0,Tex0); Out = t + Diffuse; [RENDER_STATE] Texture[0] Tex [END]";

} // namespace

TEST_F(SavedParameters, AreSetAgainOnNewEffects) {
    const auto shader = MakeEffect(source);
    SavedEffectParameter& scale = FindOrAddSavedParameter(*shader, "Scale");
    scale.kind = SavedKind::Float;
    scale.floatValue = 9;
    EXPECT_EQ(&FindOrAddSavedParameter(*shader, "Scale"), &scale);
    scale.kind = SavedKind::Vector; // in place of the number
    scale.vector = {0.2f, 0, 0, 1};
    FindOrAddSavedParameter(*shader, "scale").kind = SavedKind::None; // another name

    EXPECT_TRUE(SaveArrayVector(*shader, "Rows", 3, {0, 0.4f, 0, 0}));
    EXPECT_TRUE(SaveArrayVector(*shader, "Rows", 1, {0.2f, 0, 0, 0}));
    for (const int index : {-1, 1 << 30}) {
        EXPECT_FALSE(SaveArrayVector(*shader, "Rows", index, {}));
        EXPECT_FALSE(SaveArrayMatrix(*shader, "Rows", index, {}));
    }
    EXPECT_EQ(FindOrAddSavedParameter(*shader, "Rows").vectors.size(), 4u);

    MakeTexture(5, {0, 0, 51, 0});
    SavedEffectParameter& texture = FindOrAddSavedParameter(*shader, "Tex");
    texture.kind = SavedKind::Texture;
    texture.texture = 5;
    FindOrAddSavedParameter(*shader, "Turn").kind = SavedKind::Matrix; // the identity

    ASSERT_FALSE(VertexBufferSetEffect(*shader, std::string(source) + " "));
    ApplySavedParameters(*shader);
    Draw(device, *MakeRectangle(device, bufferPosition | bufferColor, -1, 1, 1, -1), shader.get());
    EXPECT_EQ(At(3, 3), (Pixel{102, 102, 51, 255}));
}
