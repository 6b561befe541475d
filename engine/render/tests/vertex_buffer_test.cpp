#include "engine/render/vertex_buffer.h"

#include <gtest/gtest.h>

#include <cstring>

#include "engine/render/render_device.h"

namespace {

template <typename T>
T Read(const VertexBuffer& buffer, size_t offset) {
    T value;
    std::memcpy(&value, buffer.retainedVertices.data() + offset, sizeof(value));
    return value;
}

} // namespace

// The sizes that shaders and stored data rely on.
TEST(VertexBuffers, FormatsFollowFromFlags) {
    struct Case {
        int flags;
        int code;
        int stride;
        int color;
        int normal;
        int firstMap;
    };
    const Case cases[] = {{0x87, 3, 24, 12, -1, 16},     {0x3, 2, 16, 12, -1, -1},
                          {0x200087, 3, 24, 12, -1, 16}, {0x687, 7, 40, 12, -1, 16},
                          {0x8D, 5, 32, -1, 12, 24},     {0x4D, 5, 32, -1, 12, 24},
                          {0x20F, 6, 32, 12, -1, 16},    {0x24068F, 9, 60, 24, 12, 28},
                          {0x808D, 37, 52, -1, 28, 40},  {0x6000000, 10, 48, 12, -1, 16},
                          {0x2008000, -1, 0, -1, -1, -1}};
    for (const Case& c : cases) {
        const VertexFormat format = VertexFormatOfFlags(c.flags);
        EXPECT_EQ(format.code, c.code) << std::hex << c.flags;
        EXPECT_EQ(format.stride, c.stride) << std::hex << c.flags;
        EXPECT_EQ(format.color, c.color) << std::hex << c.flags;
        EXPECT_EQ(format.normal, c.normal) << std::hex << c.flags;
        EXPECT_EQ(format.maps[0], c.firstMap) << std::hex << c.flags;
    }
    EXPECT_EQ(VertexFormatOfCode(41).stride, 80);
    EXPECT_EQ(VertexFormatOfCode(39).stride, 60);
    EXPECT_EQ(VertexFormatOfCode(8).stride, 0);
}

TEST(VertexBuffers, SettersWriteTheFieldsThatExist) {
    VertexBuffer buffer;
    buffer.flags = 0x87;
    ASSERT_TRUE(VertexBufferAllocate(buffer, 2, 3));
    EXPECT_EQ(Read<uint32_t>(buffer, 24 + 12), 0xFFFFFFFF); // white
    VertexBufferSetPositionXYZ(buffer, 0, 9, 9, 9);         // not locked
    EXPECT_EQ(Read<float>(buffer, 0), 0);

    VertexBufferLock(buffer);
    VertexBufferSetPosition(buffer, 1, {1, 2, 3});
    VertexBufferSetColor(buffer, 1, 1, 0.5f, 0, 1);
    VertexBufferSetUV(buffer, 1, 0.25f, 0.75f);
    const std::vector<std::byte> before = buffer.retainedVertices;
    VertexBufferSetNormal(buffer, 1, {7, 7, 7}); // no such fields, no such vertices
    VertexBufferSetUV2(buffer, 1, 7, 7);
    VertexBufferSetBoneIndex(buffer, 1, 0, 7);
    VertexBufferSetPosition(buffer, 2, {7, 7, 7});
    VertexBufferSetPosition(buffer, -1, {7, 7, 7});
    EXPECT_EQ(buffer.retainedVertices, before);
    EXPECT_EQ(Read<float>(buffer, 24 + 8), 3);
    EXPECT_EQ(Read<uint32_t>(buffer, 24 + 12), 0xFF007FFF);
    EXPECT_EQ(Read<float>(buffer, 24 + 20), 0.75f);

    VertexBufferCreateIndexResource(buffer);
    VertexBufferSetTriangle(buffer, 0, 5, 6, 7);
    VertexBufferSetTriangle(buffer, 1, 8, 8, 8);
    EXPECT_EQ(buffer.retainedIndices, (std::vector<uint32_t>{5, 6, 7}));
}

TEST(VertexBuffers, BonesAndWeightsShareAFloat) {
    VertexBuffer buffer;
    buffer.flags = 0x808D;
    ASSERT_TRUE(VertexBufferAllocate(buffer, 1, 0));
    VertexBufferLock(buffer);
    VertexBufferSetBoneWeight(buffer, 0, 0, 0.25f);
    VertexBufferSetBoneIndex(buffer, 0, 0, 7);
    VertexBufferSetBoneIndex(buffer, 0, 3, 7);
    VertexBufferSetBoneWeight(buffer, 0, 3, 0.25f);
    VertexBufferSetBoneWeight(buffer, 0, 4, 0.25f); // there are four
    EXPECT_EQ(Read<float>(buffer, 12), 14.25f);
    EXPECT_EQ(Read<float>(buffer, 24), 14.25f);
    EXPECT_EQ(Read<float>(buffer, 28), 0);
}

TEST(VertexBuffers, KeysBeginAsTheBufferIs) {
    VertexBuffer buffer;
    buffer.flags = 0x8D | bufferMorph;
    ASSERT_TRUE(VertexBufferAllocateKeys(buffer, 1, 0, 2));
    VertexBufferLock(buffer);
    VertexBufferSetPosition(buffer, 0, {1, 2, 3});
    VertexBufferUnlock(buffer);
    VertexBufferLockKey(buffer, 1);
    VertexBufferSetPositionXYZ(buffer, 0, 4, 2, 3);
    VertexBufferUnlockKey(buffer);
    EXPECT_EQ(Read<float>(buffer, 0), 1);
    EXPECT_EQ(buffer.keys[1].vertices[0], std::byte{0});
    EXPECT_NE(buffer.keys[1].vertices, buffer.retainedVertices);
    VertexBufferLockKey(buffer, 2); // opens nothing
    EXPECT_EQ(buffer.mappedVertices, nullptr);
}

TEST(VertexBuffers, ImpossibleSizesLeaveAnEmptyBuffer) {
    for (const auto& [flags, vertices, indices] :
         {std::tuple{0x87, -1, 3}, {0x87, 3, -1}, {0x87, 2000000000, 3}, {0x2008000, 3, 3}}) {
        VertexBuffer buffer;
        buffer.flags = flags;
        EXPECT_FALSE(VertexBufferAllocate(buffer, vertices, indices));
        EXPECT_EQ(buffer.vertexCount, 0);
    }
}

// Whatever order they go in.
TEST(VertexBuffers, DevicesForgetBuffersAndBuffersDevices) {
    VertexBuffer survivor;
    {
        RenderDevice device;
        VertexBuffer first;
        VertexBufferSetDevice(first, device);
        {
            VertexBuffer second;
            VertexBufferSetDevice(second, device);
            VertexBufferSetDevice(survivor, device);
            SetCurrentVertexBuffer(device, &second);
            SetCurrentEffectBuffer(device, &second);
        }
        EXPECT_EQ(device.selection.currentVertexBuffer, nullptr);
        EXPECT_EQ(device.selection.currentEffectBuffer, nullptr);
        EXPECT_EQ(device.buffers, (std::vector<VertexBuffer*>{&first, &survivor}));
    }
    EXPECT_EQ(survivor.device, nullptr);
}
