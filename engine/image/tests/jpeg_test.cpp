#include "engine/image/jpeg.h"

#include "engine/image/tests/reader_checks.h"

TEST(Jpeg, FilesOfOtherPrograms) {
    struct Case {
        const char* options;
        bool grey;
    };
    for (const Case& c : {
             Case{"", false},
             Case{"-interlace JPEG", false},
             Case{"-colorspace CMYK", false},
             Case{"", true},
         }) {
        ImageBuffer original = MakeTestPicture(20, 10);
        if (c.grey) {
            ASSERT_TRUE(CreateImage(original, 20, 10, true));
            for (int i = 0; i < 200; i++) {
                original.pixels[i] = static_cast<uint8_t>(i);
            }
        }
        const Bytes file =
            ConvertPicture(original, "jpg", std::string(c.options) + " -quality 100");
        ImageBuffer picture;
        ASSERT_TRUE(DecodeJpeg(file, picture)) << c.options;
        EXPECT_LE(LargestDifference(picture, original), 4) << c.options;
        EXPECT_EQ(picture.grey, c.grey) << c.options;
        EXPECT_FALSE(picture.hasAlpha) << c.options;
        CheckDamagedCopies(DecodeJpeg, file);
    }
}
