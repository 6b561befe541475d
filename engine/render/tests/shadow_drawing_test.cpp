#include "engine/render/scene_effects.h"
#include "engine/render/tests/device_test.h"

namespace {

class ShadowDrawing : public DeviceTest {};

// The shadow volume of a tetrahedron: for each edge a quad without area between the normals of its
// faces, and each face turned inside out.
struct VolumeBuilder {
    VertexBuffer& buffer;
    int vertex = 0;
    int triangle = 0;

    void AddVertex(const Vec3& position, const Vec3& normal) {
        VertexBufferSetPosition(buffer, vertex, position);
        VertexBufferSetNormal(buffer, vertex, normal);
        VertexBufferSetUV(buffer, vertex++, 1, 0);
    }

    void AddEdge(const Vec3& from, const Vec3& to, const Vec3& normal, const Vec3& otherNormal) {
        const int first = vertex;
        AddVertex(from, normal);
        AddVertex(to, normal);
        AddVertex(to, otherNormal);
        AddVertex(from, otherNormal);
        VertexBufferSetTriangle(buffer, triangle++, first, first + 2, first + 1);
        VertexBufferSetTriangle(buffer, triangle++, first, first + 3, first + 2);
    }

    void AddFace(const std::array<Vec3, 3>& corners, const Vec3& normal) {
        const int first = vertex;
        for (const Vec3& corner : corners) {
            AddVertex(corner, -normal);
        }
        VertexBufferSetTriangle(buffer, triangle++, first, first + 2, first + 1);
    }
};

std::shared_ptr<VertexBuffer> MakeVolume(RenderDevice& device, const std::array<Vec3, 4>& points) {
    constexpr int faces[4][3] = {{0, 1, 2}, {0, 2, 3}, {0, 3, 1}, {1, 3, 2}};
    constexpr int edges[6][4] = {{0, 1, 0, 2}, {1, 2, 0, 3}, {2, 0, 0, 1},
                                 {2, 3, 1, 3}, {3, 0, 1, 2}, {3, 1, 2, 3}}; // ends, faces
    auto buffer = std::make_shared<VertexBuffer>();
    VertexBufferSetDevice(*buffer, device);
    buffer->flags = bufferPosition | bufferMap | bufferNormal | bufferShadowVolume;
    EXPECT_TRUE(VertexBufferAllocate(*buffer, 36, 48));
    VertexBufferLock(*buffer);
    VertexBufferCreateIndexResource(*buffer);
    VolumeBuilder builder{*buffer};
    std::array<Vec3, 4> normals;
    for (int i = 0; i < 4; i++) {
        const auto& [a, b, c] = faces[i];
        normals[i] = Cross(points[c] - points[a], points[b] - points[a]);
        Vec3Normalize(normals[i]);
        builder.AddFace({points[a], points[b], points[c]}, normals[i]);
    }
    for (const auto& [from, to, face, other] : edges) {
        builder.AddEdge(points[from], points[to], normals[face], normals[other]);
    }
    VertexBufferUnlock(*buffer);
    VertexBufferUnlockIndices(*buffer);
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
    for (const Case& c : {Case{4, 0x58, true}, Case{4, 0x4C, true}, Case{4, 0x4D, true},
                          Case{-5, 0x58, true}, Case{-5, 0x4C, true}, Case{-5, 0x4D, false},
                          Case{4, 0x58, true, true}, Case{-5, 0x4C, true, true}}) {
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
