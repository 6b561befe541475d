#include "engine/image/tga.h"

#include "engine/image/tests/reader_checks.h"

namespace {

// An uncompressed picture of 2 x 2 pixels whose bytes follow the header.
Bytes MakeTga(int type, int depth, int descriptor, const Bytes& pixels) {
    Bytes file = {0,
                  0,
                  static_cast<uint8_t>(type),
                  0,
                  0,
                  0,
                  0,
                  0,
                  0,
                  0,
                  0,
                  0,
                  2,
                  0,
                  2,
                  0,
                  static_cast<uint8_t>(depth),
                  static_cast<uint8_t>(descriptor)};
    file.insert(file.end(), pixels.begin(), pixels.end());
    return file;
}

} // namespace

TEST(Tga, FilesOfOtherPrograms) {
    struct Case {
        const char* options;
        bool hasAlpha;
    };
    for (const Case& c : {
             Case{"-type TrueColor -orient TopLeft", false},
             Case{"-orient TopLeft", true},
             Case{"-type TrueColor -flip", false}, // the bottom row first
             Case{"-type TrueColor -orient TopLeft -compress RLE", false},
             Case{"-orient TopLeft -compress RLE", true},
             Case{"-type Palette -orient TopLeft", false}, // of 91 colours
             Case{"-type Palette -orient TopLeft -compress RLE", false},
         }) {
        const ImageBuffer original = MakeTestPicture(13, 7, c.hasAlpha);
        const Bytes file = ConvertPicture(original, "tga", c.options);
        ImageBuffer picture;
        ASSERT_TRUE(DecodeTga(file, picture)) << c.options;
        EXPECT_EQ(LargestDifference(picture, original), 0) << c.options << c.hasAlpha;
        EXPECT_EQ(picture.hasAlpha, c.hasAlpha) << c.options;
        CheckDamagedCopies(DecodeTga, file);
    }
}

TEST(Tga, RowOrderAndDepths) {
    struct Case {
        const char* name;
        Bytes file;
        Bytes pixels;
    };
    const std::vector<Case> cases = {
        {"grey, bottom row first", MakeTga(3, 8, 0, {1, 2, 3, 4}), {3, 4, 1, 2}},
        {"grey, top row first", MakeTga(3, 8, 0x20, {1, 2, 3, 4}), {1, 2, 3, 4}},
        {"grey, right to left", MakeTga(3, 8, 0x30, {1, 2, 3, 4}), {2, 1, 4, 3}},
        {"16 bits: red, green, blue, white",
         MakeTga(2, 16, 0x20, {0x00, 0x7C, 0xE0, 0x03, 0x1F, 0x00, 0xFF, 0xFF}),
         {255, 0, 0, 255, 0, 255, 0, 255, 0, 0, 255, 255, 255, 255, 255, 255}},
        {"32 bits, top row first, with the number of alpha bits",
         MakeTga(2, 32, 0x28, {3, 2, 1, 4, 7, 6, 5, 8, 11, 10, 9, 12, 15, 14, 13, 16}),
         {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16}},
        // One literal pixel, then a run of 128 that reaches beyond the picture.
        {"packed grey", MakeTga(11, 8, 0x20, {0, 9, 255, 7}), {9, 7, 7, 7}},
    };
    for (const Case& c : cases) {
        ImageBuffer picture;
        ASSERT_TRUE(DecodeTga(c.file, picture)) << c.name;
        EXPECT_EQ(picture.pixels, c.pixels) << c.name;
        EXPECT_EQ(picture.grey, c.pixels.size() == 4) << c.name;
    }
}

// Some programs store the height as the origin of pictures that begin at the top.
TEST(Tga, OriginDoesNotShrinkThePicture) {
    Bytes file = MakeTga(3, 8, 0x20, {1, 2, 3, 4});
    file[8] = 1;
    file[10] = 2;
    ImageBuffer picture;
    ASSERT_TRUE(DecodeTga(file, picture));
    EXPECT_EQ(picture.pixels, (Bytes{1, 2, 3, 4}));
}
