#include "editor/viewport/highlight_effects.h"

#include "engine/render/tests/device_test.h"

namespace {

class HighlightTintsTest : public DeviceTest {
protected:
    // An effect that paints with this constant.
    std::shared_ptr<VertexBuffer> MakePaint(const std::string& name) {
        return MakeEffect("[VERTEXFORMAT] XYZ DIFFUSE\n[DEFINES] PSVECTOR " + name +
                          ";\n[TECHNIQUE] Model3 [PASS0]\n[POSITION] oPos = iPos;\n"
                          "[SHADER] Out = " +
                          name + ";\n[END]\n");
    }
    Pixel PaintedWith(VertexBuffer& effect) {
        ClearTargetBlack(device);
        Draw(device, *MakeRectangle(device, bufferPosition | bufferColor, -1, 1, 1, -1), &effect);
        return At(32, 32);
    }
};

} // namespace

TEST_F(HighlightTintsTest, ColoursFollowTheIcons) {
    HighlightEffects effects;
    UpdateHighlightTints(effects, 1, 0); // nothing is made yet
    effects.effSelTs = MakePaint("Color");
    effects.effDof2 = MakePaint("TEINTE");
    struct Case {
        int iconsSetting;
        Pixel tint;
    };
    for (const Case& c :
         {Case{0, {255, 102, 0, 0}}, Case{1, {77, 204, 0, 0}}, Case{2, {204, 102, 204, 0}},
          Case{3, {128, 128, 128, 0}}, Case{-1, {128, 128, 128, 0}}}) {
        UpdateHighlightTints(effects, 2, c.iconsSetting);
        const Pixel painted = PaintedWith(*effects.effDof2);
        for (int i = 0; i < 3; i++) {
            EXPECT_NEAR(painted[i], c.tint[i], 1) << c.iconsSetting;
        }
    }
    EXPECT_EQ(PaintedWith(*effects.effSelTs)[1], 255);
    EXPECT_FLOAT_EQ(effects.selectionPulseAngle, 0.05f + 5 * 0.1f);
}

// What each effect makes of a grey surface in front of a black ground. Faults in a source fail,
// too.
TEST_F(HighlightTintsTest, EffectsPaint) {
    HighlightEffects effects;
    CreateEditorEffects(device, effects);
    MakeTexture(3, {128, 128, 128, 255});
    struct Case {
        std::shared_ptr<VertexBuffer> effect;
        bool hasNormals;
        Pixel painted;
    };
    for (const Case& c : {Case{effects.effSelTs, false, {51, 102, 153, 255}},
                          Case{effects.effSelTsN, true, {51, 102, 153, 166}},
                          Case{effects.effSelAddedN, true, {12, 24, 36, 255}},
                          Case{effects.effSel, false, {83, 83, 83, 166}},
                          Case{effects.effSel2, false, {77, 77, 77, 77}},
                          Case{effects.effSelN, true, {15, 31, 46, 77}},
                          Case{effects.effSel2N, true, {13, 51, 51, 51}},
                          Case{effects.effEdges, false, {0, 0, 0, 255}}}) {
        for (const char* name : {"Color", "COLOR"}) {
            SetEffectVector4Values(c.effect.get(), name, 0.2f, 0.4f, 0.6f, 1);
        }
        for (const char* name : {"WORLD", "VIEWPROJ", "MODEL"}) {
            SetEffectMatrix(c.effect.get(), name, Mat4());
        }
        const auto surface = MakeRectangle(
            device, bufferPosition | bufferMap | (c.hasNormals ? bufferNormal : bufferColor), -1, 1,
            1, -1);
        surface->drawRanges = {{.indexEnd = 6, .vertexEnd = 4, .texture = 3}};
        surface->drawFilterOn = true;
        ClearTargetBlack(device);
        Draw(device, *surface, c.effect.get());
        const Pixel pixel = At(32, 32);
        for (int i = 0; i < 4; i++) {
            EXPECT_NEAR(pixel[i], c.painted[i], 2) << c.effect->name << " " << i;
        }
    }
}

// A white square in the middle gets a soft edge in the tint, and nothing inside or far away. Masks
// of reflecting objects have less alpha.
TEST_F(HighlightTintsTest, MaskGlows) {
    constexpr int size = 64;
    HighlightEffects effects;
    CreateEditorEffects(device, effects);
    UpdateHighlightTints(effects, 1, 0);
    for (const auto& [glow, alpha] :
         {std::pair(effects.effDof, 255), std::pair(effects.effDof, 166),
          std::pair(effects.effDof2, 166)}) {
        std::vector<uint8_t> mask(size_t{4} * size * size);
        for (int y = 20; y < 44; y++) {
            for (int x = 20; x < 44; x++) {
                uint8_t* pixel = &mask[size_t{4} * (y * size + x)];
                std::fill_n(pixel, 3, uint8_t{255});
                pixel[3] = static_cast<uint8_t>(alpha);
            }
        }
        CreateTextureSquare(device, 4, size, mask, size, 0);
        SetEffectTexture(glow.get(), "Tex", 4);
        SetEffectMatrix(glow.get(), "PROJ", Mat4());
        SetEffectVector4Values(glow.get(), "BLEND", 1, 1, 1, 1);
        ClearTargetBlack(device);
        Draw(device, *MakeRectangle(device, bufferPosition | bufferColor | bufferMap, -1, 1, 1, -1),
             glow.get());
        const Pixel edge = At(20, 32);
        EXPECT_GT(edge[0], 40) << glow->name;
        EXPECT_NEAR(edge[1], 0.4 * edge[0], 3) << glow->name;
        EXPECT_EQ(At(32, 32), (Pixel{0, 0, 0, 0})) << glow->name;
        EXPECT_EQ(At(4, 4), (Pixel{0, 0, 0, 0})) << glow->name;
    }
}
