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

// The file's first row starts at one corner of the upright picture, and ends at another.
TEST(Jpeg, PicturesComeUprightHoweverTheCameraWasHeld) {
    enum Corner { topLeft, topRight, bottomLeft, bottomRight };
    constexpr std::pair<Corner, Corner> corners[] = {
        {topLeft, topRight},       {topRight, topLeft},   {bottomRight, bottomLeft},
        {bottomLeft, bottomRight}, {topLeft, bottomLeft}, {topRight, bottomRight},
        {bottomRight, topRight},   {bottomLeft, topLeft}};
    const ImageBuffer stored = MakeTestPicture(24, 16);
    const Bytes plain = ConvertPicture(stored, "jpg", "-quality 100");
    for (uint8_t orientation = 1; orientation <= 8; orientation++) {
        const Bytes marks[] = {
            {0xFF, 0xE1, 0,    34, 'E', 'x', 'i', 'f', 0, 0, 'I',         'I', 42, 0, 8, 0, 0, 0,
             1,    0,    0x12, 1,  3,   0,   1,   0,   0, 0, orientation, 0,   0,  0, 0, 0, 0, 0},
            {0xFF, 0xE1, 0, 34,   'E', 'x', 'i', 'f', 0, 0, 'M', 'M',         0, 42, 0, 0, 0, 8,
             0,    1,    1, 0x12, 0,   3,   0,   0,   0, 1, 0,   orientation, 0, 0,  0, 0, 0, 0}};
        for (const Bytes& mark : marks) {
            SCOPED_TRACE(testing::Message() << int{orientation} << mark[10]);
            Bytes file = plain;
            file.insert(file.begin() + 2, mark.begin(), mark.end());
            ImageBuffer picture;
            ASSERT_TRUE(DecodeJpeg(file, picture));
            ASSERT_EQ(picture.width, orientation < 5 ? 24 : 16);
            const auto greenAndRed = [&](Corner corner) {
                const int x = corner % 2 == 0 ? 0 : picture.width - 1;
                const int y = corner < bottomLeft ? 0 : picture.height - 1;
                const uint8_t* pixel = &picture.pixels[4 * (y * picture.width + x)];
                return std::pair(pixel[1] > 128, pixel[0] > 128);
            };
            const auto [start, end] = corners[orientation - 1];
            EXPECT_EQ(greenAndRed(start), std::pair(false, false));
            EXPECT_EQ(greenAndRed(end), std::pair(false, true));
            CheckDamagedCopies(DecodeJpeg, file);
        }
    }
}
