#include "engine/image/bmp.h"

#include "engine/image/tests/reader_checks.h"

namespace {

// Three columns and two rows, the bottom one first, or the top one with a negative height.
Bytes MakeBmp(int height, int depth, int compression, const Bytes& afterHeader,
              const Bytes& pixels) {
    Bytes file = {'B', 'M', 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 40, 0, 0, 0, 3, 0, 0, 0};
    for (int i = 0; i < 4; i++) {
        file.push_back(static_cast<uint8_t>(height >> (8 * i)));
    }
    file.insert(file.end(),
                {1, 0, static_cast<uint8_t>(depth), 0, static_cast<uint8_t>(compression)});
    file.resize(54);
    file.insert(file.end(), afterHeader.begin(), afterHeader.end());
    file[10] = static_cast<uint8_t>(file.size());
    file.insert(file.end(), pixels.begin(), pixels.end());
    return file;
}

} // namespace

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

TEST(Bmp, DepthsAndRowOrder) {
    Bytes palette; // index i is the colour (i, 0, 0)
    for (uint8_t i = 0; i < 16; i++) {
        palette.insert(palette.end(), {0, 0, i, 0});
    }
    const Bytes two(palette.begin(), palette.begin() + 8);
    const Bytes masks565 = {0, 0xF8, 0, 0, 0xE0, 7, 0, 0, 0x1F, 0, 0, 0};
    struct Case {
        const char* name;
        Bytes file;
        Bytes reds; // of the six pixels
    };
    for (const Case& c : {
             Case{"1 bit",
                  MakeBmp(2, 1, 0, two, {0xA0, 0, 0, 0, 0x40, 0, 0, 0}),
                  {0, 1, 0, 1, 0, 1}},
             Case{"4 bits, top row first",
                  MakeBmp(-2, 4, 0, palette, {0x12, 0x30, 0, 0, 0x45, 0x60}),
                  {1, 2, 3, 4, 5, 6}},
             Case{"16 bits",
                  MakeBmp(-2, 16, 0, {}, {0, 0x7C, 0, 0, 0, 4, 0, 0, 0xFF, 3, 0, 0, 0, 0x7C}),
                  {255, 0, 8, 0, 0, 255}},
             Case{"masks",
                  MakeBmp(-2, 16, 3, masks565, {0, 0xF8, 0, 0, 0, 8, 0, 0, 0xFF, 7, 0, 0, 0, 0xF8}),
                  {255, 0, 8, 0, 0, 255}},
             // A run, the end of a row, a step to the right, single pixels, the end.
             Case{"runs of 8 bits",
                  MakeBmp(2, 8, 1, palette, {3, 7, 0, 0, 0, 2, 1, 0, 1, 9, 1, 8, 0, 1}),
                  {0, 9, 8, 7, 7, 7}},
             Case{"runs of 4 bits",
                  MakeBmp(2, 4, 2, palette, {3, 0x78, 0, 0, 0, 3, 0x12, 0x30, 0, 1}),
                  {1, 2, 3, 7, 8, 7}},
         }) {
        ImageBuffer picture;
        ASSERT_TRUE(DecodeBmp(c.file, picture)) << c.name;
        Bytes reds;
        for (size_t i = 0; i < picture.pixels.size(); i += 4) {
            reds.push_back(picture.pixels[i]);
            EXPECT_EQ(picture.pixels[i + 3], 255) << c.name;
        }
        EXPECT_EQ(reds, c.reds) << c.name;
        CheckDamagedCopies(DecodeBmp, c.file);
    }
}

// Though the picture does not count as one with alpha.
TEST(Bmp, FourthByteIsKept) {
    ImageBuffer picture;
    ASSERT_TRUE(DecodeBmp(MakeBmp(1, 32, 0, {}, {3, 2, 1, 4, 7, 6, 5, 8, 0, 0, 0, 0}), picture));
    EXPECT_EQ(picture.pixels, (Bytes{1, 2, 3, 4, 5, 6, 7, 8, 0, 0, 0, 0}));
    EXPECT_FALSE(picture.hasAlpha);
}
