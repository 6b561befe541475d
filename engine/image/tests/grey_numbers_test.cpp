#include "engine/image/grey_numbers.h"

#include "engine/image/png.h"
#include "engine/image/tests/reader_checks.h"
#include "engine/image/tiff.h"

namespace {

bool DecodeMap(std::span<const uint8_t> bytes, ImageBuffer& heights) {
    GreyNumbers map;
    return (DecodePngNumbers(bytes, map) || DecodeTiffNumbers(bytes, map)) &&
           HeightsOfMap(map, heights);
}

// As a map has them: the picture's brightest pixel is 2,550 metres high.
Bytes MapFile(const ImageBuffer& picture, const std::string& format, const std::string& options) {
    return ConvertPicture(picture, format, "-evaluate multiply 0.038910506 " + options);
}

} // namespace

TEST(GreyNumbers, MapsInMetres) {
    ImageBuffer land;
    ASSERT_TRUE(CreateImage(land, 29, 19));
    for (int i = 0; i < 29 * 19; i++) {
        std::fill_n(&land.pixels[4 * size_t(i)], 3, static_cast<uint8_t>(i % 256));
        land.pixels[4 * size_t(i) + 3] = 255;
    }
    const struct {
        const char *format, *options;
    } cases[] = {
        {"png", "-depth 16 -define png:bit-depth=16 -define png:color-type=0"},
        {"tiff", "-colorspace gray -depth 16 -compress none"},
        {"tiff", "-colorspace gray -depth 16 -compress LZW -endian MSB"},
        {"tiff", "-colorspace gray -depth 16 -define tiff:tile-geometry=16x16"},
        {"tiff", "-colorspace gray -depth 32 -compress Zip -define quantum:format=floating-point"},
        {"tiff",
         "-colorspace gray -depth 32 -compress Zip -define quantum:format=floating-point "
         "-define tiff:tile-geometry=16x16"},
        {"tiff", "-colorspace gray -depth 64 -compress Zip -define quantum:format=floating-point"},
        {"tiff", "-colorspace gray -depth 16 -flip -orient BottomLeft"},
        {"tiff",
         "-colorspace gray -depth 32 -compress Zip -define quantum:format=floating-point "
         "-rotate -90 -orient RightTop"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.options);
        const Bytes file = MapFile(land, c.format, c.options);
        ImageBuffer heights;
        ASSERT_TRUE(DecodeMap(file, heights));
        ASSERT_EQ(heights.pixels.size(), 29U * 19);
        for (int i = 0; i < 29 * 19; i++) {
            EXPECT_NEAR(heights.pixels[i], i % 256, 1) << i;
        }
        CheckDamagedCopies(DecodeMap, file);
    }
    ImageBuffer heights;
    EXPECT_FALSE(DecodeMap(ConvertPicture(land, "png", cases[0].options), heights)) << "shades";
    EXPECT_FALSE(DecodeMap(ConvertPicture(land, "tiff", "-depth 8"), heights)) << "bytes";
    EXPECT_FALSE(DecodeMap(ConvertPicture(land, "tiff", "-colorspace gray -depth 32"), heights))
        << "shades of 32 bits";
}

TEST(GreyNumbers, PlacesWithoutAHeightAreLow) {
    const GreyNumbers map = {{-9999, 400, NAN, 910, -3.4e38f, 655}, 3, 2};
    ImageBuffer heights;
    ASSERT_TRUE(HeightsOfMap(map, heights));
    EXPECT_EQ(heights.pixels, (Bytes{0, 0, 0, 255, 0, 127}));
    EXPECT_FALSE(HeightsOfMap({{-9999}, 1, 1}, heights));
}

TEST(GreyNumbers, PicturesAreShadesOrHeights) {
    ImageBuffer picture;
    ASSERT_TRUE(PictureOfNumbers({{0, 0.25f, 0.125f}, 3, 1}, picture));
    EXPECT_EQ(picture.pixels, (Bytes{0, 63, 31})) << "a dark picture stays dark";
    ASSERT_TRUE(PictureOfNumbers({{0, -9999, 0.25f, 0.125f}, 4, 1}, picture));
    EXPECT_EQ(picture.pixels, (Bytes{0, 0, 255, 127}));
    ASSERT_TRUE(PictureOfNumbers({{0, 4294967296, 0}, 3, 1}, picture));
    EXPECT_EQ(picture.pixels, (Bytes{0, 255, 0})) << "a mask of 32 bits";

    const ImageBuffer original = MakeTestPicture(13, 7);
    ImageBuffer grey;
    ASSERT_TRUE(LoadPngMemory(ConvertPicture(original, "png", "-colorspace gray -depth 8"), grey));
    for (const char* format : {"floating-point", "unsigned"}) {
        SCOPED_TRACE(format);
        const Bytes file = ConvertPicture(
            original, "tiff",
            std::string("-colorspace gray -depth 32 -compress Zip -define quantum:format=") +
                format);
        ASSERT_TRUE(DecodeTiff(file, picture));
        EXPECT_LE(LargestDifference(picture, grey), 1);
        CheckDamagedCopies(DecodeTiff, file);
    }
}
