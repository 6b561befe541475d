#include "engine/render/object_buffers.h"

#include <gtest/gtest.h>

#include <cstring>

#include "engine/mesh/object3d.h"
#include "engine/render/render_device.h"
#include "engine/shapes/primitives.h"
#include "platform/basics/random.h"

namespace {

Vec2 MapAt(const VertexBuffer& buffer, int vertex, int set) {
    Vec2 map;
    std::memcpy(
        &map,
        buffer.retainedVertices.data() + vertex * buffer.format.stride + buffer.format.maps[set],
        sizeof(map));
    return map;
}

Vec3 PositionAt(std::span<const std::byte> vertices, const VertexBuffer& buffer, int vertex) {
    Vec3 position;
    std::memcpy(&position, vertices.data() + vertex * buffer.format.stride, sizeof(position));
    return position;
}

uint32_t ColorAt(const VertexBuffer& buffer, int vertex) {
    uint32_t color = 0;
    std::memcpy(
        &color,
        buffer.retainedVertices.data() + vertex * buffer.format.stride + buffer.format.color,
        sizeof(color));
    return color;
}

// Faces without common vertices, with these textures. The x of a face's corners is its number.
Object3D MakeFaces(const std::vector<int>& textures) {
    Object3D object;
    const int count = static_cast<int>(textures.size());
    AllocateVerticesAndFaces(object, 3 * count, count);
    for (int i = 0; i < count; i++) {
        SetFaceIndices(object.faces[i], 3 * i, 3 * i + 1, 3 * i + 2);
        object.faces[i].nt = static_cast<int16_t>(textures[i]);
        for (int corner = 0; corner < 3; corner++) {
            object.vertices[3 * i + corner].x = static_cast<float>(i);
        }
    }
    return object;
}

std::vector<int> TexturesOfRanges(const VertexBuffer& buffer) {
    std::vector<int> textures;
    for (const DrawRange& range : buffer.drawRanges) {
        textures.push_back(range.texture);
    }
    return textures;
}

constexpr int lit = 0x8D;
constexpr int colored = 0x87;

class ObjectBuffers : public ::testing::Test {
protected:
    RenderDevice device;
};

} // namespace

TEST_F(ObjectBuffers, UniformObjectsHaveOneRange) {
    Object3D box;
    CreateBoxMeshShared(box, 2, 2, 2);
    for (ObjectFace& face : box.faces) {
        face.nt = 3;
    }
    const auto buffer = CreateVertexBufferFromObject(device, box, lit | bufferSharedVertices);
    EXPECT_EQ(buffer->drawRanges,
              (std::vector<DrawRange>{{.indexEnd = 36, .vertexEnd = 8, .texture = 3}}));
    EXPECT_TRUE(buffer->drawFilterOn);
    EXPECT_FALSE(buffer->hasTransparentRanges);
    EXPECT_EQ(buffer->flags, lit);
    EXPECT_EQ(CreateVertexBufferFromObject(device, Object3D(), lit), nullptr);
}

// Groups stand in the order in which a search from the last one adds them.
TEST_F(ObjectBuffers, RangesFollowTheFaces) {
    struct Case {
        std::vector<int> textures;
        std::vector<int> ranges;
    };
    for (const Case& c :
         {Case{{1, 2, 1, 2}, {1, 2}}, Case{{5, 3, 4, 3}, {3, 4, 5, 3}},
          Case{{1, 2, 5, 1, 5, 3}, {3, 1, 2, 5}}, Case{{2, 5, 3, 3, 5, 2}, {2, 5, 3}},
          Case{{4095, -1, 1024}, {1024, 4095, 1023}}}) {
        const auto buffer = CreateVertexBufferFromObject(device, MakeFaces(c.textures), lit);
        EXPECT_EQ(TexturesOfRanges(*buffer), c.ranges);
        EXPECT_FALSE(buffer->hasTransparentRanges);
    }
    // Each range holds its faces in their order.
    const auto buffer = CreateVertexBufferFromObject(device, MakeFaces({1, 2, 1, 2}), lit);
    std::vector<int> faces;
    for (int i = 0; i < 4; i++) {
        faces.push_back(static_cast<int>(
            PositionAt(buffer->retainedVertices, *buffer, buffer->retainedIndices[3 * i]).x));
    }
    EXPECT_EQ(faces, (std::vector<int>{0, 2, 1, 3}));
    EXPECT_EQ(
        buffer->drawRanges[1],
        (DrawRange{
            .indexStart = 6, .indexEnd = 12, .vertexStart = 2, .vertexEnd = 12, .texture = 2}));
}

// The same row as from a plain walk along it.
TEST_F(ObjectBuffers, ManyGroupsKeepTheirOrder) {
    RandomGenerator random;
    std::vector<int> textures, row;
    size_t reached = 0;
    for (int i = 0; i < 3000; i++) {
        const int texture = NextRandom(random) % 40;
        textures.push_back(texture);
        if (row.empty()) {
            row.push_back(texture);
        }
        if (i == 0 || texture == textures[i - 1]) {
            continue;
        }
        const bool isBackwards = row[reached] > texture;
        while (row[reached] != texture && reached != (isBackwards ? 0 : row.size() - 1)) {
            reached += isBackwards ? -1 : 1;
        }
        if (row[reached] != texture && reached == row.size() - 1) {
            row.push_back(texture);
        } else if (row[reached] != texture) {
            row.insert(row.begin(), texture);
            reached++;
        }
    }
    EXPECT_EQ(TexturesOfRanges(*CreateVertexBufferFromObject(device, MakeFaces(textures), lit)),
              row);
}

TEST_F(ObjectBuffers, RangesTellWhatFacesHave) {
    Object3D object = MakeFaces({7, 7});
    device.lightmapAtlas.tiles = {{.page = 2}, {.page = 4000}};
    object.faces[0].nt2 = 1100;
    object.faces[0].index = 1;
    object.faces[0].index2 = 9; // there is no such tile: the first one
    object.faces[1].ref = 2;
    object.faces[1].index = -1;
    const auto buffer = CreateVertexBufferFromObject(device, object, 0x687 | bufferSecondTexture);
    const auto& ranges = buffer->drawRanges;
    ASSERT_EQ(ranges.size(), 2);
    EXPECT_EQ(ranges[0].texture2, 1100);
    EXPECT_EQ(ranges[0].lightmap, 4000);
    EXPECT_EQ(ranges[0].vectors, 2);
    EXPECT_EQ(ranges[1].texture2, 0);
    EXPECT_EQ(ranges[1].lightmap, 2);
    EXPECT_EQ(ranges[1].blendGroup, 2);
    EXPECT_TRUE(buffer->hasTransparentRanges);
}

TEST_F(ObjectBuffers, EachLayerHasItsVertices) {
    Object3D grid;
    CreateGridMesh(grid, 1, 1, 2); // 9 vertices, 8 faces
    const int tags[] = {0, 0, 3, 3, 0, 0, 99, -5};
    for (int i = 0; i < 8; i++) {
        grid.faces[i].tag = tags[i];
    }
    const auto buffer = CreateVertexBufferFromObject(device, grid, lit | bufferSourceMaps);
    std::vector<int> layers;
    for (const DrawRange& range : buffer->drawRanges) {
        layers.push_back(range.hookValue);
    }
    EXPECT_EQ(layers, (std::vector<int>{0, 3, 7}));
    // Every corner leads to its vertex.
    EXPECT_EQ(buffer->vertexCount, buffer->sourceVertex.size());
    EXPECT_GT(buffer->vertexCount, 9);
    const int order[] = {0, 1, 4, 5, 7, 2, 3, 6};
    for (int i = 0; i < 8; i++) {
        for (int corner = 0; corner < 3; corner++) {
            EXPECT_EQ(buffer->sourceVertex[buffer->retainedIndices[3 * i + corner]],
                      Corner(grid.faces[order[i]], corner));
        }
    }
}

TEST_F(ObjectBuffers, LitVerticesLieInTheirTile) {
    Object3D object = MakeFaces({0, 1});
    device.lightmapAtlas.tiles = {
        {}, {.blockColumn = 1, .blockRow = 2, .subColumn = 1, .subRow = 3, .cells = 4}};
    device.lightmapAtlas.blockSize = 16;
    const Vec2 maps[] = {{0, 0}, {1, 0}, {0, 1}};
    for (int i = 0; i < 6; i++) {
        ObjectVertex& vertex = object.vertices[i];
        SetSecondMap(vertex, {0.5f, 0.5f});
        vertex.u = i < 3 ? maps[i].x : -maps[i - 3].x;
        vertex.v = maps[i % 3].y;
    }
    object.faces[0].index = object.faces[1].index2 = 1;
    const auto buffer = CreateVertexBufferFromObject(device, object, 0x24068F);
    const Vec2 inTile = {0.21875f, 0.40625f};
    const Vec2 inFirst = {0.0625f, 0.0625f};
    EXPECT_EQ(MapAt(*buffer, 0, 1), inTile);
    EXPECT_EQ(MapAt(*buffer, 0, 2), inFirst);
    EXPECT_EQ(MapAt(*buffer, 5, 1), inFirst);
    EXPECT_EQ(MapAt(*buffer, 5, 2), inTile);
    EXPECT_EQ(MapAt(*buffer, 2, 3), (Vec2{1, 1}));
    EXPECT_EQ(MapAt(*buffer, 3, 3), (Vec2{-1, 1})); // mirrored
}

TEST_F(ObjectBuffers, ColorsComeFromWhereFlagsSay) {
    Object3D object = MakeFaces({0, 1});
    SetVertexColour(object.vertices[0], {1, 0, 0, 0});
    SetBakedColour(object.vertices[0], {0, 1, 0, 1});
    struct Case {
        int flags;
        uint32_t color; // A, B, G, R
    };
    for (const Case& c : {Case{colored, 0x000000FF}, Case{colored | bufferOtherColors, 0xFF00FF00},
                          Case{colored | bufferSharedVertices, 0x000000FF}, Case{0x687, 0xFF0000FF},
                          Case{0x687 | bufferSharedVertices, 0xFFFFFFFF}}) {
        const auto buffer = CreateVertexBufferFromObject(device, object, c.flags);
        EXPECT_EQ(ColorAt(*buffer, 0), c.color) << std::hex << c.flags;
    }
}

TEST_F(ObjectBuffers, KeysOfObjectsBecomeKeysOfBuffers) {
    Object3D object = MakeFaces({0, 1});
    object.keys = {{"open", {6, KeyVertex{{1, 2, 3}, {0, 1, 0}}}}, {"damaged", {}}};
    for (const int flags : {0x1000000, 0x1800000}) {
        for (const int texture : {0, 1}) { // uniform, and not
            object.faces[0].nt = static_cast<int16_t>(texture);
            const auto buffer =
                CreateVertexBufferFromObject(device, object, lit | bufferMorph | flags);
            ASSERT_EQ(buffer->keys.size(), 2);
            EXPECT_EQ(PositionAt(buffer->keys[0].vertices, *buffer, 5), (Vec3{1, 2, 3}));
            EXPECT_EQ(buffer->keys[1].vertices, buffer->retainedVertices);
        }
    }
}

// Numbers from damaged files.
TEST_F(ObjectBuffers, WildVerticesLeaveFacesWithoutArea) {
    Object3D object = MakeFaces({0, 1});
    object.faces[1].n2 = 99;
    object.faces[0].n1 = -1;
    for (const int flags : {lit, lit | bufferSharedVertices, 0x24068F}) {
        const auto buffer = CreateVertexBufferFromObject(device, object, flags);
        EXPECT_EQ(buffer->retainedIndices, std::vector<uint32_t>(6));
    }
    object.vertices.clear();
    EXPECT_EQ(CreateVertexBufferFromObject(device, object, lit), nullptr);
    VertexBuffer buffer;
    EXPECT_TRUE(FillVertexBuffer(buffer, object, lit));
    EXPECT_EQ(buffer.indexCount, 0);
}

TEST_F(ObjectBuffers, FacesOfOneTag) {
    Object3D object = MakeFaces({0, 0, 0});
    object.faces[1].tag = 5;
    object.faces[1].map = {Vec2{1, 2}, {3, 4}, {5, 6}};
    VertexBuffer buffer;
    ASSERT_TRUE(FillVertexBufferFaceGroup(buffer, object, 4, colored));
    EXPECT_EQ(buffer.vertexCount, 0);
    ASSERT_TRUE(FillVertexBufferFaceGroup(buffer, object, 5, 7)); // with the face's map
    EXPECT_EQ(buffer.vertexCount, 3);
    EXPECT_EQ(buffer.retainedIndices, (std::vector<uint32_t>{0, 1, 2}));
    EXPECT_EQ(PositionAt(buffer.retainedVertices, buffer, 2).x, 1);
    EXPECT_EQ(MapAt(buffer, 2, 0), (Vec2{5, 6}));
}

TEST_F(ObjectBuffers, PointsBecomeTriangles) {
    Object3D object = MakeFaces({0, 0});
    const auto buffer = CreatePointSpriteBuffer(device, object);
    EXPECT_EQ(buffer->vertexCount, 18);
    EXPECT_EQ(PositionAt(buffer->retainedVertices, *buffer, 11).x, 1);
    EXPECT_EQ(std::vector(buffer->retainedIndices.begin() + 3, buffer->retainedIndices.begin() + 6),
              (std::vector<uint32_t>{3, 5, 4}));
    EXPECT_EQ(CreatePointSpriteBuffer(device, Object3D()), nullptr);
}
