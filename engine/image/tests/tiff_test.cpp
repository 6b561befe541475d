#include "engine/image/tiff.h"

#include "engine/image/tests/reader_checks.h"

TEST(Tiff, FilesOfOtherPrograms) {
    for (const char* options :
         {"-compress none", "-compress LZW", "-compress Zip -endian MSB", "-type Palette",
          "-depth 16 -compress none -orient TopLeft", "-flip -orient BottomLeft"}) {
        const ImageBuffer original = MakeTestPicture(13, 7);
        const Bytes file = ConvertPicture(original, "tiff", options);
        ImageBuffer picture;
        ASSERT_TRUE(DecodeTiff(file, picture)) << options;
        EXPECT_EQ(LargestDifference(picture, original), 0) << options;
        EXPECT_FALSE(picture.hasAlpha) << options;
        CheckDamagedCopies(DecodeTiff, file);
    }
}
