#include "engine/render/light_projection.h"

#include <cstring>

#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"
#include "engine/render/object_buffers.h"
#include "engine/render/tests/device_test.h"
#include "engine/shapes/primitives.h"

namespace {

struct Corner2 {
    Vec3 position;
    uint32_t color;
    Vec2 map, map2;
};

class LightProjections : public ::testing::Test {
protected:
    LightProjections() {
        CreateLightProjection(device);
        device.lights[0].position = {0, -10, 0}; // above
        device.renderStateCache[cachedProjections] = 0;
        SetCurrentTexture(device, 33);
    }

    // Buffers with the face's map have two maps.
    void UseOwnBuffer(int flags, int vertexCount, int indexCount) {
        const auto buffer = std::make_shared<VertexBuffer>();
        VertexBufferSetDevice(*buffer, device);
        buffer->flags = flags;
        ASSERT_TRUE(VertexBufferAllocate(*buffer, vertexCount, indexCount));
        device.lightProjection.projectionBuffer = buffer;
    }

    const VertexBuffer& Buffer() { return *device.lightProjection.projectionBuffer; }

    Corner2 VertexAt(int vertex) {
        Corner2 corner;
        std::memcpy(&corner, Buffer().retainedVertices.data() + vertex * Buffer().format.stride,
                    std::min<size_t>(sizeof(corner), Buffer().format.stride));
        return corner;
    }

    // Of what was projected.
    float Area() {
        float area = 0;
        for (int i = 0; i < Buffer().drawIndexCount; i += 3) {
            const uint32_t* corners = &Buffer().retainedIndices[i];
            const Vec3 a = VertexAt(corners[0]).position;
            area += Vec3Length(Cross(VertexAt(corners[1]).position - a,
                                     VertexAt(corners[2]).position - a)) /
                    2;
        }
        return area;
    }

    RenderDevice device;
};

// A square around the point, of n x n squares, whose normals point up.
Object3D MakeFloor(float size, int n, const Vec3& place = {}) {
    Object3D floor;
    CreateGridMesh(floor, size, size, n);
    if (floor.faces[0].normal.y > 0) {
        InvertFaceOrientationAndNormals(floor);
    }
    floor.x = place.x;
    floor.y = place.y;
    floor.z = place.z;
    TransformObjectVertices(floor);
    return floor;
}

} // namespace

// A window of 2 x 2 half-way to the floor throws light on 4 x 4, however fine the floor is.
TEST_F(LightProjections, LightFallsThroughEmitters) {
    const Object3D window = MakeFloor(2, 1, {0, -5, 0});
    for (const int n : {1, 2, 7}) {
        ProjectEmitterOntoReceiver(device, 0, window, MakeFloor(10, n), projectAfresh);
        EXPECT_NEAR(Area(), 16, 1e-3) << n;
        for (int i = 0; i < Buffer().drawVertexCount; i++) {
            const Vec3 p = VertexAt(i).position;
            EXPECT_NEAR(p.y, 0, 1e-5);
            EXPECT_LE(std::max(std::fabs(p.x), std::fabs(p.z)), 2.0001f);
            EXPECT_EQ(VertexAt(i).color, 0xFFFFFFFF);
        }
        ASSERT_EQ(Buffer().drawRanges.size(), 1);
        EXPECT_EQ(Buffer().drawRanges[0], (DrawRange{.indexEnd = Buffer().drawIndexCount,
                                                     .vertexEnd = Buffer().drawVertexCount,
                                                     .texture = 33,
                                                     .texture2 = 33,
                                                     .lightmap = -1}));
    }
}

// Also through a window that is turned away from the light.
TEST_F(LightProjections, LightIsSeenWithTheFaceItFallsOnto) {
    Object3D window = MakeFloor(2, 1, {0, -5, 0});
    for (int turn = 0; turn < 2; turn++) {
        ProjectEmitterOntoReceiver(device, 0, window, MakeFloor(10, 2), projectAfresh);
        EXPECT_GT(Buffer().drawIndexCount, 0);
        for (int i = 0; i < Buffer().drawIndexCount; i += 3) {
            const uint32_t* corners = &Buffer().retainedIndices[i];
            const Vec3 a = VertexAt(corners[0]).position;
            EXPECT_LT(Cross(VertexAt(corners[2]).position - a, VertexAt(corners[1]).position - a).y,
                      0);
        }
        InvertFaceOrientationAndNormals(window);
        TransformObjectVertices(window);
    }
}

TEST_F(LightProjections, FacesThatLightMissesStayDark) {
    const Object3D window = MakeFloor(2, 1, {0, -5, 0});
    Object3D turned = MakeFloor(10, 1);
    InvertFaceOrientationAndNormals(turned);
    TransformObjectVertices(turned);
    Object3D damaged = MakeFloor(10, 1);
    damaged.faces[0].n0 = damaged.faces[1].n2 = 1000;
    Object3D empty = MakeFloor(10, 1);
    empty.vertices.clear();
    Object3D between = MakeFloor(10, 1, {0, -8, 0});
    Object3D beside = MakeFloor(10, 1, {30, 0, 0});
    Object3D above = MakeFloor(10, 1, {0, -12, 0});
    for (const Object3D* floor : {&turned, &damaged, &empty, &between, &beside, &above}) {
        ProjectEmitterOntoReceiver(device, 0, window, *floor, projectAfresh);
        EXPECT_EQ(Buffer().drawIndexCount, 0);
    }
    ProjectEmitterOntoReceiver(device, -1, window, MakeFloor(10, 1), projectAfresh);
    EXPECT_EQ(Buffer().drawIndexCount, 0);
    // A window around the light itself: everything is lit, and nothing lies out of this world.
    ProjectEmitterOntoReceiver(device, 0, MakeFloor(2, 1, {0, -10, 0}), MakeFloor(10, 1), 0);
    EXPECT_LT(Area(), 100.1f);
}

TEST_F(LightProjections, BuffersGrowAndKeepWhatTheyHold) {
    UseOwnBuffer(0x2100C7, 4, 6);
    const Object3D window = MakeFloor(2, 1, {0, -5, 0});
    Object3D floor = MakeFloor(10, 2);
    for (int i = 0; i < 8; i++) {
        floor.faces[i].nt = static_cast<int16_t>(i % 3 == 0 ? 5 : 4);
    }
    ProjectEmitterOntoReceiver(device, 0, window, floor, projectAfresh | projectWithFaceMap);
    ProjectEmitterOntoReceiver(device, 0, window, floor, projectWithFaceMap);
    EXPECT_NEAR(Area(), 32, 1e-3);
    std::vector<int> textures;
    int end = 0;
    for (const DrawRange& range : Buffer().drawRanges) {
        textures.push_back(range.texture);
        EXPECT_EQ(range.indexStart, end);
        end = range.indexEnd;
    }
    EXPECT_EQ(textures, (std::vector<int>{5, 4, 5, 4}));
    EXPECT_EQ(end, Buffer().drawIndexCount);

    // The first map is the floor's, the second the window's.
    const Vec3 corner = floor.vertices[0].calcPosition;
    const Vec2 origin = {floor.vertices[0].u, floor.vertices[0].v};
    for (int i = 0; i < Buffer().drawVertexCount; i++) {
        const Corner2 vertex = VertexAt(i);
        const Vec3 away = vertex.position - corner;
        EXPECT_NEAR(std::fabs(vertex.map.x - origin.x) + std::fabs(vertex.map.y - origin.y),
                    (std::fabs(away.x) + std::fabs(away.z)) / 10, 1e-4);
        EXPECT_NEAR(std::fabs(vertex.map2.x - 0.5f), std::fabs(vertex.position.x) / 4, 1e-4);
    }
}

// Light from far above the horizon makes the shadow of what stands twice its height, over root 2.
TEST_F(LightProjections, BillboardsThrowShadows) {
    device.lights[0].position = {0, -1000, -1000};
    const Object3D floor = MakeFloor(20, 3);
    ProjectBillboardOntoReceiver(device, 0, {0, 0, 0}, 1, 0.5f, floor, 4,
                                 projectAfresh | projectStanding);
    EXPECT_NEAR(Area(), std::sqrt(8.0f), 0.01);
    ASSERT_EQ(Buffer().drawRanges.size(), 1);
    EXPECT_EQ(Buffer().drawRanges[0].blendGroup, 1);
    float farthest = 0;
    for (int i = 0; i < Buffer().drawVertexCount; i++) {
        const Corner2 vertex = VertexAt(i);
        EXPECT_NEAR(vertex.map.x, vertex.position.z / std::sqrt(8.0f), 0.01);
        farthest = std::max(farthest, vertex.position.z);
    }
    EXPECT_NEAR(farthest, std::sqrt(8.0f), 0.01);

    // A floor above it.
    ProjectBillboardOntoReceiver(device, 0, {0, 0, 0}, 1, 0.5f, MakeFloor(900, 1, {0, -300, 0}), 4,
                                 projectAfresh | projectStanding);
    EXPECT_EQ(Buffer().drawIndexCount, 0);
}

class ProjectionDrawing : public DeviceTest {};

// Seen from above: the floor is grey, and red where light falls through the window.
TEST_F(ProjectionDrawing, ProjectionsAreDrawnOntoFaces) {
    device.lights[0].position = {0, -10, 0};
    MakeTexture(1, {128, 128, 128, 255});
    MakeTexture(2, {255, 0, 0, 255});
    SetProjectionFov(device, 90);
    Mat4 view;
    Mat4LookAlong(view, {0, -5, 0}, {0, 1, 0}, 0);
    SetViewMatrix(device, view);
    SetWorldMatrix(device, Mat4());
    SetRenderState(device, renderCull, cullNone);

    const Object3D floor = MakeFloor(20, 2);
    const auto ground = std::make_shared<VertexBuffer>();
    VertexBufferSetDevice(*ground, device);
    ASSERT_TRUE(FillVertexBuffer(*ground, floor, 0x85));
    SetCurrentTexture(device, 1);
    Draw(device, *ground);
    SetCurrentTexture(device, 2);
    ProjectEmitterOntoReceiver(device, 0, MakeFloor(2, 1, {0, -5, 0}), floor, projectAfresh);
    EXPECT_EQ(At(32, 32), (Pixel{255, 0, 0, 255}));
    EXPECT_EQ(At(32 + 11, 32 + 11), (Pixel{255, 0, 0, 255})); // 2 of 5 to the edge
    EXPECT_EQ(At(32 + 14, 32), (Pixel{128, 128, 128, 255}));
    EXPECT_EQ(device.drawStates.pipeline.depthBiasSlope, 0);
}
