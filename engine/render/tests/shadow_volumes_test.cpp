#include "engine/render/shadow_volumes.h"

#include <cstring>
#include <map>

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

// Or their ends would be seen as shadows in the air.
TEST(ShadowVolumes, HaveNoHoles) {
    Object3D triangle = MakeTriangle(), box, halfBox;
    CreateBoxMesh(box, 1, 1, 1); // its sides share no vertices
    CreateBoxMeshShared(halfBox, 1, 1, 1);
    halfBox.faces.resize(5);
    for (const Object3D* object : {&triangle, &box, &halfBox}) {
        VertexBuffer buffer;
        ASSERT_TRUE(FillShadowVolumeBuffer(buffer, *object, shadowVolumeFlags));
        for (const Vec3& ray : {Vec3{1, 2, 3}, Vec3{-1, -2, 3}, Vec3{0, 1, 0}, Vec3{1, -3, -1}}) {
            const auto cornerAt = [&](int index) {
                const VolumeVertex vertex = VertexAt(buffer, buffer.retainedIndices[index]);
                const float kind = vertex.map.y >= openSurface ? openSurface : 0;
                const float limit = 0.001f - 0.002f * (vertex.map.y - kind);
                const bool isMoved = vertex.map.x > 0 && Vec3Dot(ray, vertex.normal) < limit;
                return std::tuple(vertex.position.x, vertex.position.y, vertex.position.z, isMoved);
            };
            std::map<std::pair<decltype(cornerAt(0)), decltype(cornerAt(0))>, int> sides;
            for (int i = 0; i < buffer.indexCount; i++) {
                const auto from = cornerAt(i), to = cornerAt(i % 3 == 2 ? i - 2 : i + 1);
                sides[{from, to}]++;
                sides[{to, from}]--;
            }
            EXPECT_TRUE(std::ranges::all_of(sides,
                                            [](const auto& side) {
                                                return side.second == 0 ||
                                                       side.first.first == side.first.second;
                                            }))
                << FaceCount(*object) << " faces, " << ray.x << ' ' << ray.y << ' ' << ray.z;
        }
    }
}

TEST(ShadowVolumes, KeysHaveTheNormalsOfTheirShape) {
    Object3D triangle = MakeTriangle();
    triangle.keys = {{"up", {{{0, 0, 0}, {}}, {{0, 1, 0}, {}}, {{1, 0, 0}, {}}}}, {"damaged", {}}};
    VertexBuffer buffer;
    ASSERT_TRUE(FillShadowVolumeBuffer(buffer, triangle, withKeys));
    ASSERT_EQ(buffer.keys.size(), 2);
    EXPECT_EQ(VertexAt(buffer.keys[0].vertices, 1),
              (VolumeVertex{{0, 1, 0}, {0, 0, 1}, {1, openSurface}}));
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
