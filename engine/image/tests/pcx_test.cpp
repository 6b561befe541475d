#include "engine/image/pcx.h"

#include "engine/image/tests/reader_checks.h"

// Lines of 13 pixels are stored with a byte of padding.
TEST(Pcx, FilesOfOtherPrograms) {
    struct Case {
        const char* options;
        bool hasAlpha;
    };
    for (const Case& c : {Case{"-type TrueColor", false}, Case{"-type TrueColorMatte", true},
                          Case{"-type Palette", false}}) {
        const ImageBuffer original = MakeTestPicture(13, 7, c.hasAlpha);
        const Bytes file = ConvertPicture(original, "pcx", c.options);
        ImageBuffer picture;
        ASSERT_TRUE(DecodePcx(file, picture)) << c.options;
        EXPECT_EQ(LargestDifference(picture, original), 0) << c.options;
        EXPECT_TRUE(picture.hasAlpha) << c.options;
        CheckDamagedCopies(DecodePcx, file);
    }
}

TEST(Pcx, PlanesAndEmptyRuns) {
    Bytes file(128);
    file[1] = 5;
    file[2] = 1;
    file[3] = 1;  // one bit of each pixel
    file[8] = 2;  // three columns
    file[65] = 2; // in each of two planes
    file[66] = 2;
    for (uint8_t i = 0; i < 48; i++) {
        file[16 + i] = i;
    }
    // A run of no bytes first. The pixels are 1, 2 and 3.
    for (const int byte : {0xC0, 0x77, 0xC1, 0xA0, 0x00, 0x60, 0x00}) {
        file.push_back(static_cast<uint8_t>(byte));
    }
    ImageBuffer picture;
    ASSERT_TRUE(DecodePcx(file, picture));
    EXPECT_EQ(picture.pixels, (Bytes{3, 4, 5, 255, 6, 7, 8, 255, 9, 10, 11, 255}));

    file[1] = 3; // a version without a palette
    EXPECT_FALSE(DecodePcx(file, picture));
}
