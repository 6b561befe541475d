#include "editor/viewport/highlight_tints.h"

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
