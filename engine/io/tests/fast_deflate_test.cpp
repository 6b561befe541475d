#include "engine/io/fast_deflate.h"

#include <gtest/gtest.h>
#include <zlib.h>

#include <cmath>

#include "platform/basics/random.h"

namespace {

using Bytes = std::vector<uint8_t>;

Bytes InflateWithZlib(const Bytes& packed, size_t size) {
    Bytes bytes(size + 1);
    z_stream stream = {};
    inflateInit2(&stream, -15);
    stream.next_in = const_cast<uint8_t*>(packed.data());
    stream.avail_in = static_cast<uInt>(packed.size());
    stream.next_out = bytes.data();
    stream.avail_out = static_cast<uInt>(bytes.size());
    const int result = inflate(&stream, Z_FINISH);
    const bool whole = result == Z_STREAM_END && stream.avail_in == 0;
    bytes.resize(whole ? stream.total_out : 0);
    inflateEnd(&stream);
    return bytes;
}

} // namespace

// Sizes around those at which blocks, matches and stored parts end, and all kinds of data.
TEST(FastDeflate, ZlibReadsIt) {
    constexpr size_t blockSize = 1 << 17;
    for (const size_t size : {size_t{0}, size_t{1}, size_t{7}, size_t{8}, size_t{9}, size_t{300},
                              blockSize - 1, blockSize + 1, blockSize + 9, 3 * blockSize}) {
        // 0: one value; then values that fall off ever more slowly, up to noise.
        for (const double steepness : {0.0, 60.0, 12.0, 3.0, 1.0}) {
            RandomGenerator random;
            Bytes bytes(size);
            for (uint8_t& byte : bytes) {
                byte = steepness == 0 ? 0
                                      : static_cast<uint8_t>(
                                            255 * std::pow(NextRandomFraction(random), steepness));
            }
            EXPECT_EQ(InflateWithZlib(DeflatePiece(bytes, true), size), bytes)
                << size << " bytes, " << steepness;
        }
    }
}

TEST(FastDeflate, PiecesCanBeJoined) {
    Bytes joined;
    Bytes all;
    for (const int size : {100, 0, 5000, 1}) {
        const Bytes bytes(size, static_cast<uint8_t>(size));
        all.insert(all.end(), bytes.begin(), bytes.end());
        const Bytes piece = DeflatePiece(bytes, size == 1);
        joined.insert(joined.end(), piece.begin(), piece.end());
    }
    EXPECT_EQ(InflateWithZlib(joined, all.size()), all);
}
