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
