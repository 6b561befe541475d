#include "engine/io/deflate_decoder.h"

#include <gtest/gtest.h>
#include <zlib.h>

#include <vector>

#include "engine/io/deflate_encoder.h"
#include "platform/basics/random.h"

namespace {

// Text-like bytes with repetitions near and far.
std::vector<uint8_t> MakeBytes(size_t size, int letters) {
    RandomGenerator random;
    std::vector<uint8_t> bytes;
    while (bytes.size() < size) {
        if (bytes.size() > 20 && NextRandom(random) % 4 == 0) {
            const size_t distance = 1 + NextRandom(random) % std::min<size_t>(bytes.size(), 12000);
            for (int i = NextRandom(random) % 400; i > 0; i--) {
                bytes.push_back(bytes[bytes.size() - distance]);
            }
        } else {
            bytes.push_back(static_cast<uint8_t>(NextRandom(random) % letters));
        }
    }
    bytes.resize(size);
    return bytes;
}

std::vector<uint8_t> DeflateWithZlib(const std::vector<uint8_t>& bytes, int level, int strategy) {
    z_stream stream = {};
    deflateInit2(&stream, level, Z_DEFLATED, -15, 9, strategy);
    std::vector<uint8_t> packed(deflateBound(&stream, bytes.size()));
    stream.next_in = const_cast<uint8_t*>(bytes.data());
    stream.avail_in = static_cast<uInt>(bytes.size());
    stream.next_out = packed.data();
    stream.avail_out = static_cast<uInt>(packed.size());
    deflate(&stream, Z_FINISH);
    packed.resize(stream.total_out);
    deflateEnd(&stream);
    return packed;
}

} // namespace

TEST(DeflateDecoder, ReadsStandardStreams) {
    const std::vector<uint8_t> bytes = MakeBytes(200'000, 200);
    struct Case {
        int level;
        int strategy;
    };
    for (const Case& c : {Case{0, Z_DEFAULT_STRATEGY}, Case{9, Z_DEFAULT_STRATEGY},
                          Case{6, Z_FIXED}, Case{6, Z_HUFFMAN_ONLY}, Case{6, Z_RLE}}) {
        const std::vector<uint8_t> packed = DeflateWithZlib(bytes, c.level, c.strategy);
        std::vector<uint8_t> output(bytes.size());
        EXPECT_TRUE(DeflateDecode(packed, output));
        EXPECT_EQ(output, bytes);
        // More was asked for than the stream holds.
        output.resize(bytes.size() + 1);
        EXPECT_FALSE(DeflateDecode(packed, output));
    }
}

TEST(DeflateDecoder, StopsWhereTheOutputEnds) {
    const std::vector<uint8_t> bytes(10'000, 7);
    const std::vector<uint8_t> packed = DeflateEncode(bytes, {});
    std::vector<uint8_t> output(301, 0);
    EXPECT_TRUE(DeflateDecode(packed, std::span(output).first(300)));
    EXPECT_EQ(output[299], 7);
    EXPECT_EQ(output[300], 0);
}

TEST(DeflateDecoder, RefusesDamage) {
    const std::vector<std::vector<uint8_t>> cases = {
        {},                             // nothing
        {0, 0, 0, 0, 0, 0, 0, 0, 0, 0}, // a stored block with a wrong length check
        {0x62, 0x02, 0x02, 0x00, 0x00}, // a match before the first byte
        {0x04, 0xff, 0xff, 0xff, 0xff}, // more codes than there is room for
    };
    std::vector<uint8_t> output(100);
    for (const auto& packed : cases) {
        EXPECT_FALSE(DeflateDecode(packed, output));
    }

    // Whatever stands in the stream, nothing outside the buffers is touched.
    const std::vector<uint8_t> bytes = MakeBytes(6000, 60);
    const std::vector<uint8_t> good = DeflateEncode(bytes, {});
    output.resize(bytes.size());
    for (size_t length = 0; length + 4 < good.size(); length++) {
        EXPECT_FALSE(DeflateDecode(std::vector(good.begin(), good.begin() + length), output));
    }
    RandomGenerator random;
    for (int i = 0; i < 4000; i++) {
        std::vector<uint8_t> mutated = good;
        for (int change = 0; change <= i % 3; change++) {
            const size_t place = NextRandom(random) % (i % 2 == 0 ? 100 : mutated.size());
            mutated[place] = static_cast<uint8_t>(NextRandom(random));
        }
        (void)DeflateDecode(mutated, output);
    }
}
