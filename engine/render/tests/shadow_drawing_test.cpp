#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/render/scene_effects.h"
#include "engine/render/shadow_volumes.h"
#include "engine/render/tests/device_test.h"

namespace {

class ShadowDrawing : public DeviceTest {};

// The shadow volume of a tetrahedron.
std::shared_ptr<VertexBuffer> MakeVolume(RenderDevice& device, const std::array<Vec3, 4>& points) {
    constexpr int faces[4][3] = {{0, 1, 2}, {0, 2, 3}, {0, 3, 1}, {1, 3, 2}};
    Object3D object;
    AllocateVerticesAndFaces(object, 4, 4);
    for (int i = 0; i < 4; i++) {
        SetPosition(object.vertices[i], points[i]);
        SetFaceIndices(object.faces[i], faces[i][0], faces[i][1], faces[i][2]);
    }
    ComputeVertexNormals(object);
    auto buffer = std::make_shared<VertexBuffer>();
    VertexBufferSetDevice(*buffer, device);
    EXPECT_TRUE(FillShadowVolumeBuffer(*buffer, object, shadowVolumeFlags));
    buffer->lightIndex = 0;
    buffer->extrusion = 100;
    return buffer;
}

} // namespace

// A wall before the eye and a light behind it. The caster stands between eye and wall, or between
// light and eye: then the eye is inside the shadow, and only two of the three ways to count are
// right.
TEST_F(ShadowDrawing, WallsAreShadowedFromInsideToo) {
    struct Case {
        float casterDepth;
        int variant;
        bool isRight;
        bool isOfScene = false; // drawn with the scene's effect
    };
    const auto sceneEffect =
        MakeEffect(SceneEffectSource(device.options.programFolder, "EFFECT_SCRIPT_SHADOWVOLUM"));
    device.farPlane = 200;
    device.lights[0].position = {0, 0, -20};
    SetProjectionFov(device, 90);
    SetViewMatrix(device, Mat4());
    SetWorldMatrix(device, Mat4());
    const auto wall = MakeRectangle(device, bufferPosition | bufferColor, -20, -20, 20, 20, 10);
    for (const Case& c :
         {Case{4, shadowVolumesCapped, true}, Case{4, shadowVolumesDepthFail, true},
          Case{4, shadowVolumesPlain, true}, Case{-5, shadowVolumesCapped, true},
          Case{-5, shadowVolumesDepthFail, true}, Case{-5, shadowVolumesPlain, false},
          Case{4, shadowVolumesCapped, true, true}, Case{-5, shadowVolumesDepthFail, true, true}}) {
        SCOPED_TRACE(testing::Message() << c.casterDepth << ' ' << c.variant);
        const float z = c.casterDepth;
        const auto volume =
            MakeVolume(device, {{{-1.5f, 1, z}, {1.5f, 1, z}, {0, -2, z}, {0, 0, z + 1}}});
        ClearTargetBlack(device);
        SetRenderState(device, renderShadowVolumes, c.variant);
        Draw(device, *wall);
        if (c.isOfScene) {
            SetEffectPoint(sceneEffect.get(), "Light", device.lights[0].position);
            SetEffectConstant(sceneEffect.get(), "VAR", {volume->extrusion, 0, -1000});
            SetEffectViewProj(sceneEffect.get(), "VIEWPROJ");
            SetEffectWorld(sceneEffect.get(), "WORLD");
        }
        Draw(device, *volume, c.isOfScene ? sceneEffect.get() : nullptr);

        // Only what is lit stays.
        SetRenderState(device, renderStencil, stencilNotZero);
        SetRenderState(device, renderBlend, blendMultiply);
        MakeTexture(0, {0, 0, 0, 0});
        SetCurrentTexture(device, 0);
        Draw(device, *MakeRectangle(device, bufferPosition | bufferColor | bufferMap, -20, -20, 20,
                                    20, 10));
        SetRenderState(device, renderBlend, blendOff);
        SetRenderState(device, renderStencil, stencilOff);
        EXPECT_EQ(At(32, 32)[0], c.isRight ? 0 : 255);
        EXPECT_EQ(At(4, 4)[0], c.isRight ? 255 : 0);
    }
}
