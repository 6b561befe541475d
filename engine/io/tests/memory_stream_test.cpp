#include "engine/io/memory_stream.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "platform/files/files.h"

namespace {

using Bytes = std::vector<uint8_t>;

Bytes Text(std::string_view text) {
    return {text.begin(), text.end()};
}

MemoryReadStream Reader(Bytes bytes) {
    MemoryReadStream stream;
    stream.data = std::move(bytes);
    return stream;
}

MemoryWriteStream MakeBlock(bool packed, std::string_view text) {
    MemoryWriteStream stream;
    stream.compressFlag = packed;
    WriteBytes(stream, Text(text));
    MemoryWriteStreamCompress(stream);
    return stream;
}

} // namespace

TEST(MemoryStream, ByteOrder) {
    MemoryWriteStream stream;
    WriteU8(stream, 0x1ff);
    WriteInt16(stream, -2);
    WriteUInt24(stream, 0x123456);
    WriteInt32(stream, -2);
    WriteInt64(stream, -2);
    WriteFloat(stream, 1);
    WriteDouble(stream, 1);
    WriteString(stream, "ab");
    const Bytes expected = {0xff, 0xfe, 0xff, 0x56, 0x34, 0x12, 0xfe, 0xff, 0xff, 0xff, 0xfe,
                            0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0,    0,    0x80, 0x3f,
                            0,    0,    0,    0,    0,    0,    0xf0, 0x3f, 'a',  'b',  0};
    EXPECT_EQ(stream.bytes, expected);
}

TEST(MemoryStream, ReadsWhatWasWritten) {
    MemoryWriteStream written;
    WriteInt16(written, -2);
    WriteUInt24(written, 0x123456);
    WriteInt32(written, -70'000);
    WriteVec2(written, {1, 2});
    WriteVec3(written, {3, 4, 5});
    for (const float value : {1.0f, 2.0f, 3.0f, 4.0f}) {
        WriteFloat(written, value);
    }
    WriteString(written, std::string(5000, 'x'));
    WriteBytes(written, Text("abc\nd"));

    MemoryReadStream stream = Reader(written.bytes);
    EXPECT_EQ(ReadU16(stream), 65534);
    EXPECT_EQ(ReadUInt24(stream), 0x123456u);
    EXPECT_EQ(ReadInt32(stream), -70'000);
    EXPECT_EQ(ReadVec2(stream), (Vec2{1, 2}));
    EXPECT_EQ(ReadVec3(stream), (Vec3{3, 4, 5}));
    EXPECT_EQ(ReadQuat(stream), (Quat{4, 1, 2, 3}));
    EXPECT_EQ(ReadString(stream).size(), 5000u);
    EXPECT_EQ(ReadStringAlt(stream), "abc");
    EXPECT_EQ(ReadStringAlt(stream), "d");
    EXPECT_TRUE(MemoryReadStreamAtEnd(stream));
    EXPECT_FALSE(stream.failed);
}

TEST(MemoryStream, ReadsPastTheEndFailForGood) {
    MemoryReadStream stream = Reader({1, 2, 3});
    EXPECT_EQ(ReadInt32(stream), 0);
    EXPECT_TRUE(stream.failed);
    EXPECT_EQ(ReadU8(stream), 0);

    stream = Reader({1, 2, 3});
    EXPECT_EQ(ReadString(stream), "");
    EXPECT_TRUE(stream.failed);

    stream = Reader({1, 2, 3});
    EXPECT_TRUE(ReadBytesAlloc(stream, size_t{1} << 60).empty());
    EXPECT_TRUE(stream.failed);
}

TEST(MemoryStream, StoredBlocks) {
    const std::string path = testing::TempDir() + "brackfen_stored_blocks";
    for (const bool packed : {true, false}) {
        Bytes stored;
        for (const std::string_view text : {"first", "", "second second second"}) {
            ASSERT_TRUE(AppendStoredBlock(stored, MakeBlock(packed, text)));
        }
        ASSERT_TRUE(SaveWholeFile(path, stored));

        std::optional<ByteSource> file = OpenFileSource(path);
        ASSERT_TRUE(file);
        ByteSource memory = MakeMemorySource(stored);
        for (ByteSource* source : {&*file, &memory}) {
            MemoryReadStream stream;
            stream.compressedFlag = packed;
            for (const std::string_view text : {"first", "", "second second second"}) {
                ASSERT_TRUE(MemoryReadStreamReadChunk(stream, *source));
                EXPECT_TRUE(std::ranges::equal(stream.data, Text(text)));
            }
            EXPECT_EQ(BytesLeft(*source), 0u);
            EXPECT_FALSE(MemoryReadStreamReadChunk(stream, *source));
        }
    }
    std::filesystem::remove(path);
}

// Files of earlier versions hold such blocks.
TEST(MemoryStream, BytesOfStoredBlocks) {
    Bytes stored;
    ASSERT_TRUE(AppendStoredBlock(stored, MakeBlock(false, "ab")));
    EXPECT_EQ(stored, (Bytes{2, 0, 0, 0, 2, 0, 0, 0, 'a', 'b'}));

    // Two codes, the end and the checksum.
    const Bytes packed = {8, 0, 0, 0, 2, 0, 0, 0, 0x4B, 0x4C, 0x02, 0x00, 0x01, 0x26, 0x00, 0xC4};
    MemoryReadStream stream;
    EXPECT_EQ(MemoryReadStreamFromBlock(stream, packed), packed.size());
    EXPECT_TRUE(std::ranges::equal(stream.data, Text("ab")));
}

TEST(MemoryStream, UnpackedChangesAreNotStored) {
    Bytes stored;
    MemoryWriteStream stream;
    WriteInt32(stream, 1);
    EXPECT_FALSE(AppendStoredBlock(stored, stream));
    MemoryWriteStreamCompress(stream);
    WriteInt32(stream, 2);
    EXPECT_FALSE(AppendStoredBlock(stored, stream));
    EXPECT_TRUE(stored.empty());
}

TEST(MemoryStream, RefusesShortenedBlocks) {
    for (const bool packed : {true, false}) {
        Bytes stored;
        ASSERT_TRUE(AppendStoredBlock(stored, MakeBlock(packed, "some text in a block")));
        MemoryReadStream stream;
        stream.compressedFlag = packed;
        EXPECT_EQ(MemoryReadStreamFromBlock(stream, stored), stored.size());
        for (size_t length = 0; length < stored.size(); length++) {
            EXPECT_EQ(MemoryReadStreamFromBlock(stream, std::span(stored).first(length)), 0u);
            EXPECT_TRUE(stream.failed);
            EXPECT_TRUE(stream.data.empty());
        }
    }
}

TEST(ByteSource, FilesThatCannotBeOpened) {
    EXPECT_FALSE(OpenFileSource(testing::TempDir()));
    EXPECT_FALSE(OpenFileSource(testing::TempDir() + "brackfen_no_such_file"));
}
