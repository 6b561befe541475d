#include "engine/mesh/object_storage.h"

#include <gtest/gtest.h>

#include "engine/mesh/object3d.h"
#include "engine/mesh/object_swap.h"
#include "platform/basics/random.h"

namespace {

// Two triangles with keys, tags and values in all stored fields.
Object3D MakeObject() {
    Object3D object;
    AllocateVerticesAndFaces(object, 4, 2);
    object.name = "fence";
    object.x = 5;
    object.rz = 90;
    object.envMapped = true;
    object.planeCount = 1;
    object.planes[0] = {1, 2, 3, 4};
    object.lightSlots[15] = 7;
    object.secondLightSlots[0] = 8;
    object.status = 2;
    object.saveFlag = 1;
    object.objectText = "NOCOLLIDE";
    for (int i = 0; i < 4; i++) {
        ObjectVertex& vertex = object.vertices[i];
        SetPosition(vertex, {static_cast<float>(i / 2), 0, static_cast<float>(i % 2)});
        vertex.u = 0.25f;
        vertex.bones = {1, 2, 3, 65535};
        vertex.weights = {0.5f, 0.25f, 0.25f, 0};
        vertex.positionKey = -9;
        vertex.tag = i - 1;
    }
    SetFaceIndices(object.faces[0], 0, 1, 2);
    SetFaceIndices(object.faces[1], 2, 1, 3);
    object.faces[1].map[2] = {0.5f, 2};
    object.faces[1].nt = -1;
    object.faces[1].mark = 1;
    object.faces[1].index = 70'000;
    object.faces[1].state = 3;
    object.keys = {{"a", std::vector<KeyVertex>(4)}, {"bc", std::vector<KeyVertex>(4)}};
    object.keys[1].vertices[3].position = {1, 2, 3};
    return object;
}

MemoryReadStream Store(const Object3D& object) {
    MemoryWriteStream written;
    EXPECT_TRUE(WriteObject3D(object, written));
    MemoryReadStream stream;
    stream.data = std::move(written.bytes);
    return stream;
}

int32_t WordAt(MemoryReadStream stream, size_t offset) {
    stream.position = offset;
    return ReadInt32(stream);
}

} // namespace

TEST(ObjectStorage, ReadsWhatWasWritten) {
    const Object3D object = MakeObject();
    MemoryReadStream stream = Store(object);
    Object3D read;
    ASSERT_TRUE(ReadObject3D(read, stream));
    EXPECT_TRUE(MemoryReadStreamAtEnd(stream));
    EXPECT_EQ(read.name, "fence");
    EXPECT_EQ(read.x, 5);
    EXPECT_EQ(read.rz, 90);
    EXPECT_TRUE(read.envMapped);
    EXPECT_EQ(read.planes, object.planes);
    EXPECT_EQ(read.lightSlots, object.lightSlots);
    EXPECT_EQ(read.secondLightSlots, object.secondLightSlots);
    EXPECT_EQ(read.status, 2);
    EXPECT_EQ(read.saveFlag, 1);
    EXPECT_EQ(read.objectText, "NOCOLLIDE");
    ASSERT_EQ(KeyCount(read), 2);
    EXPECT_EQ(read.keys[0].name, "a");
    EXPECT_EQ(read.keys[1].name, "bc");
    EXPECT_EQ(read.keys[1].vertices[3].position, (Vec3{1, 2, 3}));
    ASSERT_EQ(VertexCount(read), 4);
    const ObjectVertex& vertex = read.vertices[2];
    EXPECT_EQ(Position(vertex), (Vec3{1, 0, 0}));
    EXPECT_EQ(vertex.bones, object.vertices[2].bones);
    EXPECT_EQ(vertex.weights, object.vertices[2].weights);
    EXPECT_EQ(vertex.positionKey, -9);
    EXPECT_EQ(vertex.tag, 1);
    EXPECT_NE(vertex.normal, Vec3{});
    ASSERT_EQ(FaceCount(read), 2);
    const ObjectFace& face = read.faces[1];
    EXPECT_EQ(face.n2, 3);
    EXPECT_EQ(face.map, object.faces[1].map);
    EXPECT_EQ(face.nt, -1);
    EXPECT_EQ(face.mark, 1);
    EXPECT_EQ(face.index, 70'000);
    EXPECT_EQ(face.state, 3);
}

// Files of earlier versions have this layout.
TEST(ObjectStorage, Layout) {
    Object3D object;
    AllocateVerticesAndFaces(object, 8, 12);
    object.name = std::string(200, 'n');
    object.vertices[0].positionKey = 1;
    object.vertices[0].tag = 2;
    object.vertices[0].keyFlag = 3;
    object.faces[0].faceRadius = 1;
    object.faces[0].tag = 4;
    object.faces[0].mark = 5;
    object.faces[0].nt = 6;
    object.faces[0].nt2 = 7;
    object.faces[0].index = 8;
    object.faces[0].index2 = 9;
    object.faces[0].ref = 10;
    object.faces[0].state = 11;
    const MemoryReadStream stream = Store(object);
    EXPECT_EQ(stream.data.size(), 436 + 8 * 64 + 12 * 84u);
    EXPECT_EQ(WordAt(stream, 0), 1001);
    EXPECT_EQ(WordAt(stream, 8), 12);
    EXPECT_EQ(stream.data[178], 'n');
    EXPECT_EQ(stream.data[179], 0);
    EXPECT_EQ(WordAt(stream, 280), -1); // the first light slot
    EXPECT_EQ(WordAt(stream, 416), 2);  // status2
    EXPECT_EQ(WordAt(stream, 432), -1); // no text
    constexpr size_t vertex = 436, face = vertex + 8 * 64;
    EXPECT_EQ(WordAt(stream, vertex + 32), 1);
    EXPECT_EQ(WordAt(stream, vertex + 60), 3 << 16 | 2);
    EXPECT_EQ(WordAt(stream, face + 36), 0x3F800000); // 1 as a float
    EXPECT_EQ(WordAt(stream, face + 64), 5 << 16 | 4);
    EXPECT_EQ(WordAt(stream, face + 68), 7 << 16 | 6);
    EXPECT_EQ(WordAt(stream, face + 72), 8);
    EXPECT_EQ(WordAt(stream, face + 76), 9);
    EXPECT_EQ(WordAt(stream, face + 80), 11 << 16 | 10);

    object.keys = {{"a", std::vector<KeyVertex>(8)}, {"bc", std::vector<KeyVertex>(8)}};
    const MemoryReadStream withKeys = Store(object);
    EXPECT_EQ(WordAt(withKeys, 432), 4);
    EXPECT_EQ(std::string(withKeys.data.begin() + 436, withKeys.data.begin() + 440),
              std::string("a\0bc", 4));
}

TEST(ObjectStorage, SwappedOutObjectIsStoredWhole) {
    Object3D object = MakeObject();
    const SharedBytes expected = Store(object).data;
    EXPECT_GT(SwapObjectOut(object), 0u);
    EXPECT_TRUE(std::ranges::equal(Store(object).data, expected));
    EXPECT_TRUE(object.swapped);
}

TEST(ObjectStorage, RefusesDamageAndKeepsTheObject) {
    const SharedBytes stored = Store(MakeObject()).data;
    const std::vector<uint8_t> good(stored.begin(), stored.end());
    Object3D object;
    object.name = "kept";
    const auto expectRefused = [&object](std::vector<uint8_t> bytes, size_t place) {
        MemoryReadStream stream = {.data = std::move(bytes)};
        EXPECT_FALSE(ReadObject3D(object, stream)) << place;
        EXPECT_EQ(object.name, "kept");
        EXPECT_TRUE(object.vertices.empty());
    };
    for (size_t length = 0; length < good.size(); length++) {
        std::vector<uint8_t> cut = good;
        cut.resize(length);
        expectRefused(cut, length);
    }
    struct Case {
        size_t offset;
        int32_t value;
    };
    const size_t firstFace = good.size() - 2 * 4 * 24 - 2 * 84;
    for (const Case& c :
         {Case{0, 1000}, Case{4, -1}, Case{4, 0x7fffffff}, Case{8, 0x7fffffff}, Case{12, 1025},
          Case{180, 7}, Case{432, 0x7fffffff}, Case{firstFace, 4}, Case{firstFace + 84, -1}}) {
        std::vector<uint8_t> changed = good;
        MemoryWriteStream value;
        WriteInt32(value, c.value);
        std::copy(value.bytes.begin(), value.bytes.end(), changed.begin() + c.offset);
        expectRefused(changed, c.offset);
    }

    RandomGenerator random;
    for (int i = 0; i < 5000; i++) {
        std::vector<uint8_t> mutated = good;
        for (int change = 0; change <= i % 4; change++) {
            mutated[NextRandom(random) % good.size()] = static_cast<uint8_t>(NextRandom(random));
        }
        Object3D read;
        MemoryReadStream stream = {.data = std::move(mutated)};
        if (ReadObject3D(read, stream)) {
            for (const ObjectFace& face : read.faces) {
                EXPECT_LT(std::max({face.n0, face.n1, face.n2}), VertexCount(read));
            }
        }
    }
}
