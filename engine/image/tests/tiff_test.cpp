#include "engine/image/tiff.h"

#include "engine/image/tests/reader_checks.h"

TEST(Tiff, FilesOfOtherPrograms) {
    for (const char* options : {"-compress none", "-compress LZW", "-compress Zip -endian MSB",
                                "-type Palette", "-depth 16 -compress none -orient TopLeft",
                                "-flip -orient BottomLeft", "-rotate -90 -orient RightTop"}) {
        const ImageBuffer original = MakeTestPicture(13, 7);
        const Bytes file = ConvertPicture(original, "tiff", options);
        ImageBuffer picture;
        ASSERT_TRUE(DecodeTiff(file, picture)) << options;
        EXPECT_EQ(LargestDifference(picture, original), 0) << options;
        EXPECT_FALSE(picture.hasAlpha) << options;
        CheckDamagedCopies(DecodeTiff, file);
    }
}

TEST(Tiff, TilesThatTheEdgeCuts) {
    for (const char* kind :
         {"-depth 8", "-depth 16", "-depth 8 -alpha on", "-depth 16 -alpha on"}) {
        const ImageBuffer original = MakeTestPicture(29, 19);
        const std::string options = std::string("-colorspace gray ") + kind;
        ImageBuffer strips, tiles;
        ASSERT_TRUE(DecodeTiff(ConvertPicture(original, "tiff", options), strips)) << kind;
        const Bytes file =
            ConvertPicture(original, "tiff", options + " -define tiff:tile-geometry=16x16");
        ASSERT_TRUE(DecodeTiff(file, tiles)) << kind;
        EXPECT_EQ(LargestDifference(strips, tiles), 0) << kind;
        CheckDamagedCopies(DecodeTiff, file);
    }
}

TEST(Tiff, AlphaIsKept) {
    struct Case {
        const char* options;
        int mostDifference;
    };
    const ImageBuffer original = MakeTestPicture(13, 7, true);
    for (const Case& c : {Case{"", 0},
                          {"-depth 16", 0},
                          {"-define tiff:alpha=unspecified", 0},
                          {"-interlace plane", 0},
                          {"-define tiff:alpha=associated", 13}}) {
        ImageBuffer picture;
        ASSERT_TRUE(DecodeTiff(ConvertPicture(original, "tiff", c.options), picture)) << c.options;
        EXPECT_TRUE(picture.hasAlpha) << c.options;
        EXPECT_LE(LargestDifference(picture, original), c.mostDifference) << c.options;
    }
}
