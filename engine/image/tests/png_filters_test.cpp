#include "engine/image/png_filters.h"

#include <gtest/gtest.h>

#include <vector>

#include "platform/basics/random.h"

// The quick version restores what the plain one does.
TEST(PngFilters, RgbaRowsLikePlainOnes) {
    RandomGenerator random;
    constexpr int width = 2000;
    for (int filter = 0; filter <= 4; filter++) {
        for (const int channels : {3, 4}) {
            std::vector<uint8_t> filtered(width * channels + 1), above(width * channels);
            std::vector<uint8_t> aboveRgba(width * 4), rgba(width * 4);
            for (uint8_t& byte : filtered) {
                byte = static_cast<uint8_t>(NextRandom(random));
            }
            for (int i = 0; i < width * channels; i++) {
                above[i] = static_cast<uint8_t>(NextRandom(random));
                aboveRgba[i / channels * 4 + i % channels] = above[i];
            }
            UndoPngFilterToRgba(static_cast<PngFilter>(filter), filtered.data(), channels,
                                aboveRgba.data(), rgba, 77);
            UndoPngFilter(static_cast<PngFilter>(filter),
                          std::span(filtered).first(width * channels), above.data(), channels);
            for (int i = 0; i < width * 4; i++) {
                const int expected = i % 4 < channels ? filtered[i / 4 * channels + i % 4] : 77;
                ASSERT_EQ(rgba[i], expected) << "filter " << filter << ", byte " << i;
            }
        }
    }
}
