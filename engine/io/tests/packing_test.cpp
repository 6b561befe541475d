#include "engine/io/packing.h"

#include <gtest/gtest.h>
#include <zlib.h>

#include "engine/io/delta_blocks.h"
#include "platform/basics/random.h"

namespace {

using Bytes = std::vector<uint8_t>;

Bytes MakeBytes(size_t size) {
    RandomGenerator random;
    Bytes bytes(size);
    for (size_t i = 0; i < size; i++) {
        bytes[i] = static_cast<uint8_t>(i % 8 < 4 ? i / 64 : NextRandom(random) % 16);
    }
    return bytes;
}

} // namespace

// Stored blocks are read by every version of the system, all of which use zlib.
TEST(Packing, ZlibReadsIt) {
    for (const size_t size : {0, 1, 100, 70'000, 3'000'000}) {
        const Bytes bytes = MakeBytes(size);
        for (const PackEffort effort : {PackEffort::Fast, PackEffort::Small}) {
            Bytes packed = {0x78, 0xDA};
            AppendPacked(packed, bytes, effort);
            Bytes unpacked(size + 1);
            uLongf length = unpacked.size();
            ASSERT_EQ(uncompress(unpacked.data(), &length, packed.data(), packed.size()), Z_OK);
            unpacked.resize(length);
            EXPECT_EQ(unpacked, bytes);
        }
    }
}

TEST(Packing, ReadsWhatZlibWrote) {
    const Bytes bytes = MakeBytes(100'000);
    Bytes packed(compressBound(bytes.size()));
    uLongf length = packed.size();
    compress2(packed.data(), &length, bytes.data(), bytes.size(), 1);
    const CompressedBlock block = {
        Prefilter::None, bytes.size(), {packed.begin() + 2, packed.begin() + length}};
    EXPECT_EQ(InflateStoredBlock(block), bytes);
}

// Pieces of the size that our own have, but each goes on from the one before.
TEST(Packing, ReadsFlushedStreams) {
    constexpr size_t pieceSize = 1 << 18;
    const Bytes bytes = MakeBytes(3 * pieceSize);
    Bytes packed(compressBound(bytes.size()) + 100);
    z_stream stream = {};
    deflateInit(&stream, 6);
    stream.next_out = packed.data();
    stream.avail_out = static_cast<uInt>(packed.size());
    for (size_t start = 0; start < bytes.size(); start += pieceSize) {
        stream.next_in = const_cast<uint8_t*>(&bytes[start]);
        stream.avail_in = pieceSize;
        deflate(&stream, start + pieceSize < bytes.size() ? Z_SYNC_FLUSH : Z_FINISH);
    }
    const CompressedBlock block = {
        Prefilter::None, bytes.size(), {packed.begin() + 2, packed.begin() + stream.total_out}};
    deflateEnd(&stream);
    EXPECT_EQ(InflateStoredBlock(block), bytes);
}

TEST(Packing, RefusesDamageInLargeBlocks) {
    const Bytes bytes = MakeBytes(1'000'000);
    const CompressedBlock good = CompressBlock(bytes);
    for (size_t place = 1000; place < good.data.size(); place += good.data.size() / 20) {
        CompressedBlock changed = good;
        changed.data[place] ^= 4;
        EXPECT_FALSE(InflateStoredBlock(changed)) << place;
    }
}

TEST(Packing, ReadsBlocksOfTheOwnCoder) {
    const Bytes bytes = MakeBytes(20'000);
    EXPECT_EQ(InflateStoredBlock(CompressDelta4Block(bytes)), bytes);
}

TEST(Packing, RefusesDamage) {
    const Bytes bytes = MakeBytes(3000);
    const CompressedBlock good = CompressBlock(bytes);
    for (size_t i = 0; i < good.data.size(); i++) {
        CompressedBlock cut = good;
        cut.data.resize(i);
        EXPECT_FALSE(InflateStoredBlock(cut)) << i;
        for (int bit = 0; bit < 8; bit++) {
            CompressedBlock changed = good;
            changed.data[i] ^= static_cast<uint8_t>(1 << bit);
            const auto result = InflateStoredBlock(changed);
            EXPECT_TRUE(!result || *result == bytes) << i;
        }
    }
    EXPECT_FALSE(InflateStoredBlock({Prefilter::None, 0xffffffff, good.data}));
    EXPECT_FALSE(InflateStoredBlock({Prefilter::None, bytes.size() - 1, good.data}));
}
