#include "engine/io/delta_blocks.h"

#include <gtest/gtest.h>

#include "platform/basics/random.h"

namespace {

using Bytes = std::vector<uint8_t>;

// A soft picture with some noise, as light maps are.
Bytes MakePixels(size_t size, int noise) {
    RandomGenerator random;
    Bytes pixels(size);
    for (size_t i = 0; i < size; i++) {
        pixels[i] = static_cast<uint8_t>((i / 4) / 50 + i % 4 * 40 + NextRandom(random) % noise);
    }
    return pixels;
}

} // namespace

TEST(DeltaBlocks, RoundTrip) {
    struct Case {
        CompressedBlock (*compress)(std::span<const uint8_t>);
        Prefilter kind;
    };
    for (const Case& c : {Case{CompressDelta4Block, Prefilter::Delta4},
                          Case{CompressDelta3Block, Prefilter::Delta3},
                          Case{CompressDelta1Block, Prefilter::Delta1}}) {
        for (const size_t size : {0, 1, 2, 5, 6, 7, 1000, 100'000}) {
            for (const int noise : {1, 2, 5, 256}) {
                const Bytes pixels = MakePixels(size, noise);
                const CompressedBlock block = c.compress(pixels);
                EXPECT_EQ(block.kind, c.kind);
                EXPECT_EQ(InflateDeltaBlock(block), pixels) << size << " bytes, noise " << noise;
            }
        }
    }
}

// These bytes stand in stored projects.
TEST(DeltaBlocks, StoredForm) {
    EXPECT_EQ(CompressDelta1Block(Bytes(300, 7)).data,
              (Bytes{0x62, 0x67, 0x60, 0x60, 0x60, 0x18, 0xF1, 0x80, 0x28, 0xC0, 0x00, 0x00}));
}

TEST(DeltaBlocks, UndoesPrefilters) {
    struct Case {
        Prefilter kind;
        Bytes filtered, expected;
    };
    const std::vector<Case> cases = {
        {Prefilter::None, {1, 2}, {1, 2}},
        {Prefilter::Delta1, {200, 156}, {200, 100}},
        {Prefilter::Delta4, {10, 20, 30, 40, 5, 5, 5, 5}, {10, 20, 30, 40, 15, 25, 35, 45}},
        {Prefilter::Delta3, {10, 20, 30, 5, 5}, {10, 20, 30, 15, 25}},
        {Prefilter::HalvesDelta2, {1, 10, 10, 2, 20, 20}, {1, 2, 11, 22, 21, 42}},
        {Prefilter::HalvesDelta2, {1, 10, 2, 20, 7}, {1, 2, 11, 22, 18}},
    };
    for (const Case& c : cases) {
        Bytes bytes = c.filtered;
        EXPECT_TRUE(UndoPrefilter(c.kind, bytes));
        EXPECT_EQ(bytes, c.expected);
    }
    Bytes bytes = {1};
    EXPECT_FALSE(UndoPrefilter(static_cast<Prefilter>(5), bytes));
}

TEST(DeltaBlocks, RefusesHostileSize) {
    EXPECT_FALSE(InflateDeltaBlock({Prefilter::None, size_t{1} << 40, Bytes(100)}));
}
