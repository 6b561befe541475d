#include "engine/image/png.h"

#include <zlib.h>

#include <filesystem>

#include "engine/image/tests/reader_checks.h"
#include "platform/files/files.h"

namespace {

ImageBuffer MakeGreyPicture(int width, int height) {
    ImageBuffer picture;
    EXPECT_TRUE(CreateImage(picture, width, height, true));
    for (size_t i = 0; i < picture.pixels.size(); i++) {
        picture.pixels[i] = static_cast<uint8_t>(i * 7);
    }
    return picture;
}

bool Decode(std::span<const uint8_t> bytes, ImageBuffer& picture) {
    return LoadPngMemory(bytes, picture);
}

// The unpacked rows of a file that one of the encoders made.
Bytes FilteredRows(const Bytes& png, size_t size) {
    constexpr size_t dataStart = 41, framesSize = 57;
    Bytes rows(size);
    uLongf length = size;
    EXPECT_EQ(uncompress(rows.data(), &length, &png[dataStart], png.size() - framesSize), Z_OK);
    EXPECT_EQ(length, size);
    return rows;
}

} // namespace

TEST(Png, ReadsEveryKind) {
    struct Case {
        const char* options;
        bool grey = false, alpha = false;
        int tolerance = 0;
    };
    const std::vector<Case> cases = {
        {"-define png:color-type=2"},
        {"-define png:color-type=2 -define png:bit-depth=16"},
        {"-define png:color-type=6", false, true},
        {"-define png:color-type=6 -define png:bit-depth=16", false, true},
        {"-define png:color-type=0", true},
        {"-define png:color-type=0 -define png:bit-depth=16", true},
        {"-dither None -colors 200 -define png:color-type=3", false, false, 60},
    };
    for (const Case& c : cases) {
        for (const char* interlace : {" -interlace none", " -interlace PNG"}) {
            // Sizes that leave some passes of interlaced pictures empty, too.
            for (const int size : {1, 3, 21}) {
                const ImageBuffer original = c.grey ? MakeGreyPicture(size, size + 1)
                                                    : MakeTestPicture(size, size + 1, c.alpha);
                const Bytes file =
                    ConvertPicture(original, "png", std::string(c.options) + interlace);
                ImageBuffer read;
                ASSERT_TRUE(LoadPngMemory(file, read)) << c.options << interlace << size;
                EXPECT_EQ(read.grey, c.grey);
                EXPECT_EQ(read.hasAlpha, c.alpha);
                EXPECT_LE(LargestDifference(read, original), c.tolerance)
                    << c.options << interlace << size;
            }
        }
    }
}

TEST(Png, TransparentColoursCountInFilesAlone) {
    ImageBuffer original;
    ASSERT_TRUE(CreateImage(original, 5, 3));
    original.hasAlpha = true;
    for (size_t i = 0; i < original.pixels.size(); i++) {
        const size_t shade = i / 4 % 4;
        original.pixels[i] = static_cast<uint8_t>(i % 4 < 3 ? 85 * shade : shade == 1 ? 0 : 255);
    }
    for (const char* kind : {"0 -define png:bit-depth=8", "0 -define png:bit-depth=16", "2",
                             "2 -define png:bit-depth=16", "2 -interlace PNG", "3"}) {
        SCOPED_TRACE(kind);
        const std::string format = kind[0] == '3' ? "png8" : "png";
        const Bytes file =
            ConvertPicture(original, format, std::string("-define png:color-type=") + kind);
        ImageBuffer read, stored;
        ASSERT_TRUE(LoadPngFileBytes(file, read) && LoadPngMemory(file, stored));
        EXPECT_TRUE(read.hasAlpha);
        EXPECT_EQ(read.pixels, original.pixels);
        EXPECT_FALSE(stored.hasAlpha);
        EXPECT_TRUE(stored.grey || stored.pixels[4 + 3] == 255);
    }
}

// Grey with alpha, and samples of a few bits: files as other encoders write them.
TEST(Png, ReadsSmallSamples) {
    const auto makeFile = [](int width, uint8_t depth, uint8_t colourType, const Bytes& row) {
        Bytes png = EncodePngGrey(MakeGreyPicture(width, 1));
        png[24] = depth;
        png[25] = colourType;
        const uLong crc = crc32(0, &png[12], 17);
        for (int i = 0; i < 4; i++) {
            png[29 + i] = static_cast<uint8_t>(crc >> (24 - 8 * i));
        }
        png.resize(33);
        const Bytes palette = {0, 0, 0, 6, 'P', 'L', 'T', 'E', 1, 2, 3, 4, 5, 6, 0, 0, 0, 0};
        png.insert(png.end(), palette.begin(), palette.end());
        Bytes packed(100);
        uLongf length = packed.size();
        compress(packed.data(), &length, row.data(), row.size());
        const Bytes start = {0, 0, 0, static_cast<uint8_t>(length), 'I', 'D', 'A', 'T'};
        png.insert(png.end(), start.begin(), start.end());
        png.insert(png.end(), packed.begin(), packed.begin() + length + 4);
        return png;
    };
    struct Case {
        int width;
        uint8_t depth, colourType;
        Bytes row, pixels;
    };
    const std::vector<Case> cases = {
        {3, 1, 0, {0, 0b10100000}, {255, 0, 255}},
        {5, 2, 0, {0, 0b00011011, 0b01000000}, {0, 85, 170, 255, 85}},
        {2, 4, 0, {0, 0x1f}, {17, 255}},
        {2, 8, 4, {0, 9, 8, 7, 6}, {9, 9, 9, 8, 7, 7, 7, 6}},
        {3, 2, 3, {0, 0b01001100}, {4, 5, 6, 255, 1, 2, 3, 255, 0, 0, 0, 255}},
    };
    for (const Case& c : cases) {
        ImageBuffer read;
        ASSERT_TRUE(LoadPngMemory(makeFile(c.width, c.depth, c.colourType, c.row), read));
        EXPECT_EQ(read.pixels, c.pixels);
        EXPECT_EQ(read.hasAlpha, c.colourType == 4);
    }
    ImageBuffer numbers;
    ASSERT_TRUE(LoadPngMemory(makeFile(3, 2, 3, {0, 0b01001100}), numbers, 88));
    EXPECT_EQ(numbers.pixels, (Bytes{1, 0, 3}));
    EXPECT_TRUE(numbers.grey);
}

TEST(Png, AlphaModes) {
    const std::string path = testing::TempDir() + "brackfen_alpha_modes.png";
    struct Case {
        int mode;
        Bytes colour;
        int fromFile, fromMemory;
    };
    const std::vector<Case> cases = {
        {0, {1, 2, 3}, 255, 255},      {1, {3, 3, 3}, 0, 0},        {1, {3, 3, 4}, 255, 99},
        {2, {100, 100, 100}, 98, 142}, {2, {50, 50, 50}, 0, 71},    {2, {200, 200, 200}, 255, 255},
        {3, {1, 2, 3}, 128, 128},      {4, {1, 2, 3}, 70, 70},      {5, {1, 2, 3}, 150, 150},
        {6, {1, 2, 3}, 255, 99},       {7, {250, 0, 255}, 255, 99},
    };
    for (const Case& c : cases) {
        ImageBuffer picture;
        ASSERT_TRUE(CreateImage(picture, 1, 1));
        std::copy(c.colour.begin(), c.colour.end(), picture.pixels.begin());
        ASSERT_TRUE(SavePngRgb(path, picture, 0));
        ImageBuffer read;
        ASSERT_TRUE(LoadPngFile(path, read, c.mode));
        EXPECT_EQ(read.pixels[3], c.fromFile) << c.mode;
        ASSERT_TRUE(LoadPngMemory(EncodePngRgb(picture, 0), read, c.mode, 99));
        EXPECT_EQ(read.pixels[3], c.fromMemory) << c.mode;
    }
    ImageBuffer magenta;
    ASSERT_TRUE(CreateImage(magenta, 1, 1));
    magenta.pixels = {254, 1, 255, 255};
    ASSERT_TRUE(LoadPngMemory(EncodePngRgb(magenta, 0), magenta, 7));
    EXPECT_EQ(magenta.pixels, (Bytes{0, 0, 0, 0}));
    std::filesystem::remove(path);
}

TEST(Png, WrittenFile) {
    ImageBuffer picture;
    ASSERT_TRUE(CreateImage(picture, 1, 1));
    const Bytes png = EncodePngRgb(picture, 0);
    const Bytes start = {0x89, 'P', 'N', 'G', 13, 10, 26, 10, 0, 0, 0, 13, 'I',  'H',  'D',  'R', 0,
                         0,    0,   1,   0,   0,  0,  1,  8,  2, 0, 0, 0,  0x90, 0x77, 0x53, 0xDE};
    const Bytes end = {0, 0, 0, 0, 'I', 'E', 'N', 'D', 0xAE, 0x42, 0x60, 0x82};
    EXPECT_EQ(Bytes(png.begin(), png.begin() + start.size()), start);
    EXPECT_EQ(Bytes(png.end() - end.size(), png.end()), end);

    ASSERT_TRUE(CreateImage(picture, 2, 2));
    picture.pixels = {10, 20, 30, 1, 15, 25, 35, 2, 20, 20, 20, 3, 20, 20, 20, 4};
    struct Case {
        int filter;
        Bytes rows;
    };
    for (const Case& c : {Case{0, {0, 10, 20, 30, 15, 25, 35, 0, 20, 20, 20, 20, 20, 20}},
                          Case{1, {1, 10, 20, 30, 5, 5, 5, 1, 20, 20, 20, 0, 0, 0}},
                          Case{2, {2, 10, 20, 30, 15, 25, 35, 2, 10, 0, 246, 5, 251, 241}},
                          Case{3, {3, 10, 20, 30, 10, 15, 20, 3, 15, 10, 5, 3, 254, 249}}}) {
        EXPECT_EQ(FilteredRows(EncodePngRgb(picture, c.filter), 14), c.rows) << c.filter;
    }
    EXPECT_TRUE(EncodePngRgb({}, 0).empty());
    EXPECT_FALSE(SavePngRgb(testing::TempDir() + "brackfen_no_folder/a.png", picture, 0));
}

TEST(Png, ReadsWhatWasWritten) {
    const std::string path = testing::TempDir() + "brackfen_written.png";
    for (int filter = 0; filter <= 3; filter++) {
        for (const ImageBuffer& picture :
             {MakeTestPicture(300, 200), MakeTestPicture(70, 3, true), MakeGreyPicture(50, 60)}) {
            ASSERT_TRUE(SavePngRgba(path, picture, filter));
            ImageBuffer read;
            ASSERT_TRUE(LoadPngFile(path, read));
            EXPECT_EQ(LargestDifference(read, picture), 0);
            EXPECT_EQ(read.hasAlpha, picture.hasAlpha);
            EXPECT_EQ(read.grey, picture.grey);
        }
    }
    std::filesystem::remove(path);
}

// Icons and thumbnails are made from pictures of every kind.
TEST(Png, GreyPictureAsRgb) {
    const ImageBuffer grey = MakeGreyPicture(5, 4);
    ImageBuffer read;
    ASSERT_TRUE(LoadPngMemory(EncodePngRgb(grey, 2), read));
    ImageBuffer expected = grey;
    ExpandGreyImage(expected);
    FillImageAlpha(expected, 255);
    EXPECT_EQ(read.pixels, expected.pixels);
}

TEST(Png, DamagedFiles) {
    const ImageBuffer picture = MakeTestPicture(13, 11, true);
    CheckDamagedCopies(Decode, EncodePngRgba(picture, 2));
    CheckDamagedCopies(Decode, ConvertPicture(picture, "png", "-alpha off -interlace PNG"));
    CheckDamagedCopies(
        Decode, ConvertPicture(picture, "png", "-alpha off -colors 9 -define png:color-type=3"));

    // A few bytes that ask for a gigabyte.
    Bytes huge = EncodePngRgba(picture, 0);
    huge[18] = huge[22] = 0x40;
    const uLong crc = crc32(0, &huge[12], 17);
    for (int i = 0; i < 4; i++) {
        huge[29 + i] = static_cast<uint8_t>(crc >> (24 - 8 * i));
    }
    ImageBuffer read;
    EXPECT_FALSE(LoadPngMemory(huge, read));
}
