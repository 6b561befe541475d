#include "engine/image/bmp.h"

#include "engine/image/tests/reader_checks.h"

TEST(Bmp, FilesOfOtherPrograms) {
    struct Case {
        const char* format;
        const char* options;
        bool hasAlpha;
    };
    for (const Case& c : {
             Case{"bmp3", "", false},              // headers of 40 bytes
             Case{"bmp", "", false},               // and of 124, which move the pixels
             Case{"bmp", "", true},                // masks
             Case{"bmp2", "", false},              // and of 12
             Case{"bmp3", "-type Palette", false}, // 8 bits
             Case{"bmp3", "-type Palette -compress RLE", false},
         }) {
        const std::string name = std::string(c.format) + " " + c.options;
        const ImageBuffer original = MakeTestPicture(13, 7, c.hasAlpha);
        const Bytes file = ConvertPicture(original, c.format, c.options);
        ImageBuffer picture;
        ASSERT_TRUE(DecodeBmp(file, picture)) << name;
        EXPECT_EQ(LargestDifference(picture, original), 0) << name;
        EXPECT_FALSE(picture.hasAlpha) << name;
        CheckDamagedCopies(DecodeBmp, file);
    }
}
