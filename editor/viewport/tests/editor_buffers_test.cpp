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

// By day the sky is its picture; at night only the stars of its blue parts are left.
TEST_F(DeviceTest, SkyTurnsToNight) {
    EnsureBuiltInTextures(device);
    EditorBuffers buffers;
    CreateEditorBuffers(device, buffers);
    SetRenderState(device, renderCull, cullNone);
    MakeTexture(7, {40, 90, 200, 255});
    SetEffectTexture(buffers.sky.get(), "Tex", 7);
    Mat4 model;
    Mat4Scale(model, 0.001f, 0.001f, 0.001f);
    SetEffectMatrix(buffers.sky.get(), "MODEL", model);
    Draw(device, *buffers.sky);
    EXPECT_NEAR(At(32, 20)[2], 200, 1);
    SetEffectVector4Values(buffers.sky.get(), "KOEF", 1, 0, 0, 0);
    ClearTargetBlack(device);
    Draw(device, *buffers.sky);
    int dark = 0;
    for (int x = 20; x < 44; x++) {
        dark += At(x, 20)[2] < 10 ? 1 : 0;
    }
    EXPECT_GT(dark, 12);
}
