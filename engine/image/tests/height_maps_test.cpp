#include "engine/image/height_maps.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>

namespace {

using Pixel = std::array<int, 4>;

ImageBuffer FlatMap(int width, int height, uint8_t value) {
    ImageBuffer map;
    EXPECT_TRUE(CreateImage(map, width, height, true));
    std::fill(map.pixels.begin(), map.pixels.end(), value);
    return map;
}

Pixel PixelAt(const std::vector<uint8_t>& pixels, size_t index) {
    const uint8_t* pixel = &pixels.at(index * 4);
    return {pixel[0], pixel[1], pixel[2], pixel[3]};
}

} // namespace

TEST(HeightMaps, FlatNormals) {
    for (const auto& [height, alpha] : {std::pair{100, 68}, {20, 0}}) {
        const std::vector<uint8_t> normals =
            BumpToNormalMap(FlatMap(5, 3, static_cast<uint8_t>(height)));
        ASSERT_EQ(normals.size(), 5u * 3 * 4);
        for (size_t i = 0; i < 15; i++) {
            EXPECT_EQ(PixelAt(normals, i), (Pixel{128, 128, 254, alpha}));
        }
    }
    EXPECT_TRUE(BumpToNormalMap(ImageBuffer()).empty());
}

TEST(HeightMaps, LineSlopes) {
    struct Case {
        std::vector<uint8_t> line;
        std::vector<float> slopes; // in heights a sample
    };
    for (const Case& c : {
             Case{{0, 0, 0, 255}, {0, 0, 255, -255}},
             Case{{9, 9, 9, 9}, {0, 0, 0, 0}},
             Case{{5, 6, 6, 7, 5}, {1, 0.5f, 0.5f, -2, 0}}, // a smooth rise has no stairs
             Case{{7}, {0}},
         }) {
        std::vector<float> slopes(c.line.size(), -1);
        HeightLineSlopes(c.line, slopes);
        for (size_t i = 0; i < slopes.size(); i++) {
            EXPECT_NEAR(slopes[i] * 255 / 25, c.slopes[i], 1e-3f) << i;
        }
    }
}

// What is painted must look like the rest of the map.
TEST(HeightMaps, AreasMatchWhole) {
    ImageBuffer map = FlatMap(40, 30, 0);
    for (size_t i = 0; i < map.pixels.size(); i++) {
        map.pixels[i] = static_cast<uint8_t>(i * i / 7 + i % 40 * 3);
    }
    const PictureRect whole = {0, 0, 40, 30};
    const PictureRect area = {33, 4, 7, 11};
    const ImageBuffer softened = SoftenedHeights(map);
    for (const auto& [all, some] : {std::pair{BumpToNormalMap(map), BumpToNormalMap(map, area)},
                                    {DisplaceMap(softened, whole), DisplaceMap(softened, area)},
                                    {HorizonMap(softened, whole), HorizonMap(softened, area)}}) {
        ASSERT_EQ(some.size(), 7u * 11 * 4);
        for (size_t i = 0; i < 77; i++) {
            EXPECT_EQ(PixelAt(some, i), PixelAt(all, (4 + i / 7) * 40 + 33 + i % 7));
        }
    }
}

TEST(HeightMaps, Blur) {
    ImageBuffer map = FlatMap(4, 4, 160);
    BlurHeights(map);
    EXPECT_EQ(map.pixels[5], 160);
    EXPECT_EQ(map.pixels[1], 120); // at an edge
    EXPECT_EQ(map.pixels[0], 90);
}

TEST(HeightMaps, HorizonOfPeak) {
    ImageBuffer map = FlatMap(20, 20, 10);
    map.pixels[10 * 20 + 10] = 11;
    const std::vector<uint8_t> horizon = HorizonMap(map, {0, 0, 20, 20});
    const int slope = 180; // 45 degrees
    EXPECT_EQ(PixelAt(horizon, 10 * 20 + 9), (Pixel{slope, 255, 255, 255}));
    EXPECT_EQ(PixelAt(horizon, 9 * 20 + 10), (Pixel{255, slope, 255, 255}));
    EXPECT_EQ(PixelAt(horizon, 10 * 20 + 11), (Pixel{255, 255, slope, 255}));
    EXPECT_EQ(PixelAt(horizon, 11 * 20 + 10), (Pixel{255, 255, 255, 255}));
    EXPECT_EQ(PixelAt(horizon, 10 * 20 + 10), (Pixel{255, 255, 255, slope}));
}

TEST(HeightMaps, ClippedAreas) {
    const ImageBuffer map = FlatMap(8, 6, 0);
    const PictureRect clipped = ClippedToPicture({-2, 3, 20, 20}, map);
    EXPECT_EQ((std::array{clipped.x, clipped.y, clipped.width, clipped.height}),
              (std::array{0, 3, 8, 3}));
    EXPECT_EQ(ClippedToPicture({8, 0, 5, 5}, map).width, 0);
    EXPECT_EQ(ClippedToPicture({0, 0, 5, -5}, map).width, 0);
}
