#include "editor/viewport/editor_buffers.h"

#include "engine/render/builtin_textures.h"
#include "engine/render/tests/device_test.h"

TEST_F(DeviceTest, EditorBuffersDraw) {
    EnsureBuiltInTextures(device);
    EditorBuffers buffers;
    CreateEditorBuffers(device, buffers);
    SetRenderState(device, renderCull, cullNone);
    const auto paint = MakeEffect(
        "[VERTEXFORMAT] XYZ DIFFUSE\n[DEFINES] MATRIX MODEL;\n[TECHNIQUE] Model3 [PASS0]\n"
        "[POSITION] oPos = iPos *4 MODEL;\n[DIFFUSE] oDiffuse = iDiffuse;\n"
        "[SHADER] Out = Diffuse;\n[END]\n");
    SetEffectMatrix(paint.get(), "MODEL", Mat4());
    Draw(device, *buffers.gizmoDiscBuffer, paint.get());
    EXPECT_GT(At(32, 32)[0], 240);
    EXPECT_NEAR(At(48, 32)[0], 128, 12); // halfway to the rim

    FillRingVertexBuffer(*buffers.gizmoRingBuffer, {0.5f, {0, 1, 0, 1}}, {0.75f, {0, 1, 0, 1}});
    ClearTargetBlack(device);
    Draw(device, *buffers.gizmoRingBuffer, paint.get());
    EXPECT_EQ(At(32, 32)[1], 0);
    EXPECT_EQ(At(52, 32)[1], 255);
    EXPECT_EQ(At(60, 32)[1], 0);
}
