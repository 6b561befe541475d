#include "engine/render/shadow_volumes.h"

#include <cstring>

#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/render/tests/device_test.h"
#include "engine/shapes/primitives.h"

namespace {

struct VolumeVertex {
    Vec3 position, normal;
    Vec2 map;

    bool operator==(const VolumeVertex&) const = default;
};

VolumeVertex VertexAt(std::span<const std::byte> vertices, int i) {
    VolumeVertex vertex;
    std::memcpy(&vertex, vertices.data() + i * sizeof(vertex), sizeof(vertex));
    return vertex;
}

VolumeVertex VertexAt(const VertexBuffer& buffer, int i) {
    return VertexAt(buffer.retainedVertices, i);
}

Object3D MakeTriangle() {
    Object3D object;
    AllocateVerticesAndFaces(object, 3, 1);
    SetPosition(object.vertices[1], {0, 0, 1});
    SetPosition(object.vertices[2], {1, 0, 0});
    SetFaceIndices(object.faces[0], 0, 1, 2);
    ComputeVertexNormals(object);
    return object;
}

constexpr int withKeys = shadowVolumeFlags | bufferMorph | bufferObjectKeys;

} // namespace

TEST(ShadowVolumes, EdgesAndCapsOfBoxes) {
    struct Case {
        void (*build)(Object3D&, float, float, float);
        int flags;
        int edges, caps;
        int openCorners; // whose map is 0 0
    };
    for (const Case& c : {Case{CreateBoxMeshShared, 0, 18, 12, 0},
                          Case{CreateBoxMeshShared, bufferEdgesOnly, 18, 0, 0},
                          Case{CreateBoxMesh, 0, 30, 12, 48}}) {
        Object3D box;
        c.build(box, 1, 1, 1);
        VertexBuffer buffer;
        ASSERT_TRUE(FillShadowVolumeBuffer(buffer, box, shadowVolumeFlags | c.flags));
        EXPECT_EQ(buffer.vertexCount, 4 * c.edges + 3 * c.caps);
        EXPECT_EQ(buffer.indexCount, 6 * c.edges + 3 * c.caps);
        EXPECT_EQ(buffer.edgeTriangleCount, c.caps > 0 ? 2 * c.edges : 0);
        int openCorners = 0;
        for (int i = 0; i < buffer.vertexCount; i++) {
            openCorners += VertexAt(buffer, i).map == Vec2() ? 1 : 0;
        }
        EXPECT_EQ(openCorners, c.openCorners);
    }
}

TEST(ShadowVolumes, OpenEdgesHaveTheFacesOtherSide) {
    const Object3D triangle = MakeTriangle();
    const Vec3 up = triangle.faces[0].normal;
    VertexBuffer buffer;
    ASSERT_TRUE(FillShadowVolumeBuffer(buffer, triangle, shadowVolumeFlags | bufferSourceMaps));
    EXPECT_EQ(VertexAt(buffer, 0), (VolumeVertex{{0, 0, 0}, up, {1, 0}}));
    EXPECT_EQ(VertexAt(buffer, 1), (VolumeVertex{{0, 0, 1}, up, {1, 0}}));
    EXPECT_EQ(VertexAt(buffer, 2), (VolumeVertex{{0, 0, 1}, -up, {0, 0}}));
    EXPECT_EQ(VertexAt(buffer, 14), (VolumeVertex{{1, 0, 0}, -up, {1, 1}}));
    EXPECT_EQ(buffer.sourceFace,
              (std::vector<int>{0, 0, -1, -1, 0, 0, -1, -1, 0, 0, -1, -1, -1, -1, -1}));
    EXPECT_EQ(std::vector(buffer.retainedIndices.begin() + 15, buffer.retainedIndices.end()),
              (std::vector<uint32_t>{8, 11, 10, 12, 14, 13}));
}

TEST(ShadowVolumes, KeysHaveTheNormalsOfTheirShape) {
    Object3D triangle = MakeTriangle();
    triangle.keys = {{"up", {{{0, 0, 0}, {}}, {{0, 1, 0}, {}}, {{1, 0, 0}, {}}}}, {"damaged", {}}};
    VertexBuffer buffer;
    ASSERT_TRUE(FillShadowVolumeBuffer(buffer, triangle, withKeys));
    ASSERT_EQ(buffer.keys.size(), 2);
    EXPECT_EQ(VertexAt(buffer.keys[0].vertices, 1), (VolumeVertex{{0, 1, 0}, {0, 0, 1}, {1, 0}}));
    EXPECT_TRUE(buffer.sourceVertex.empty());
}

TEST(ShadowVolumes, WildVerticesThrowNoShadow) {
    Object3D triangle = MakeTriangle();
    triangle.faces[0].n1 = 3;
    VertexBuffer buffer;
    ASSERT_TRUE(FillShadowVolumeBuffer(buffer, triangle, withKeys));
    EXPECT_EQ(buffer.retainedIndices, (std::vector<uint32_t>{0, 2, 1}));
    EXPECT_EQ(VertexAt(buffer, 0).position, VertexAt(buffer, 1).position);
}

// More faces than 16 bits count.
TEST(ShadowVolumes, LargeObjectsAreClosed) {
    Object3D ring;
    CreateTorusMesh(ring, 2, 1, 128);
    ASSERT_GT(FaceCount(ring), 40000);
    VertexBuffer buffer;
    ASSERT_TRUE(FillShadowVolumeBuffer(buffer, ring, shadowVolumeFlags));
    EXPECT_EQ(buffer.edgeTriangleCount, FaceCount(ring) * 3);
    for (int i = 0; i < buffer.edgeTriangleCount * 2; i++) {
        ASSERT_EQ(VertexAt(buffer, i).map, (Vec2{1, 0}));
    }
}
