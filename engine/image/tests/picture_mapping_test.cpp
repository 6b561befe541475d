#include "engine/image/picture_mapping.h"

#include <gtest/gtest.h>

namespace {

ImageBuffer Filled(int width, int height, std::array<uint8_t, 4> pixel) {
    ImageBuffer picture;
    EXPECT_TRUE(CreateImage(picture, width, height));
    for (size_t i = 0; i < picture.pixels.size(); i++) {
        picture.pixels[i] = pixel[i % 4];
    }
    return picture;
}

} // namespace

TEST(PictureMapping, ScaledFramesKeepTheirFirstPixel) {
    const ImageBuffer frame = {{10, 20, 30, 40, 200, 0, 0, 255, 0, 0, 0, 0, 9, 9, 9, 9}, 2, 2};
    const std::vector<uint8_t> scaled = ScaleFrame(ViewOf(frame), 4, 4);
    ASSERT_EQ(scaled.size(), 64u);
    EXPECT_EQ(std::vector(scaled.begin(), scaled.begin() + 4),
              (std::vector<uint8_t>{10, 20, 30, 40}));
    EXPECT_EQ(scaled[8], 10 + (190 * 127 >> 8)); // half way to the next pixel
    EXPECT_EQ(ScaleFrame(ViewOf(Filled(1, 1, {7, 7, 7, 7})), 3, 2), std::vector<uint8_t>(24, 7));
    EXPECT_TRUE(ScaleFrame({}, 4, 4).empty());
}

TEST(PictureMapping, ResizingTakesMeans) {
    ImageBuffer picture = {{0, 100, 20, 80}, 2, 2, false, true};
    ASSERT_TRUE(ResizeImageBuffer(picture, 3, 3));
    EXPECT_EQ(picture.pixels[4], 50);
    EXPECT_FALSE(ResizeImageBuffer(picture, 1, 3));
}

// Each cell has a colour of its own.
TEST(PictureMapping, ProbesBecomeMaps) {
    constexpr int cell = 4, size = 16;
    ImageBuffer cross = Filled(3 * cell, 4 * cell, {0, 0, 0, 0});
    for (int y = 0; y < cross.height; y++) {
        for (int x = 0; x < cross.width; x++) {
            cross.pixels[4 * (y * cross.width + x)] =
                static_cast<uint8_t>(10 * (x / cell) + y / cell);
        }
    }
    const ImageBuffer map = BuildLatLongFromProbe(cross, size);
    const auto at = [&](int column, int row) { return map.pixels[4 * (row * size + column)]; };
    constexpr int plusX = 11, minusX = 13, plusY = 1, minusY = 21, plusZ = 10, minusZ = 12;
    EXPECT_EQ(at(3, 0), plusY);
    EXPECT_EQ(at(3, size - 1), minusY);
    EXPECT_EQ(at(0, size / 2), plusX);
    EXPECT_EQ(at(size - 1, size / 2), plusX);
    EXPECT_EQ(at(4, size / 2), plusZ);
    EXPECT_EQ(at(8, size / 2), minusX);
    EXPECT_EQ(at(11, size / 2), minusZ);
    EXPECT_TRUE(BuildLatLongFromProbe({}, size).pixels.empty());
    EXPECT_EQ(BuildLatLongFromProbe(cross, 1).pixels.size(), 4u);
}
