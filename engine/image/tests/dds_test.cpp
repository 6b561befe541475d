#include "engine/image/dds.h"

#include "engine/image/tests/reader_checks.h"

namespace {

struct DdsFile {
    int width = 4, height = 4;
    std::string fourCc = ""; // or a number
    uint32_t number = 0;
    uint32_t flags = 4; // of the pixel format; 4: one of these codes is given
    uint32_t bitCount = 0;
    std::vector<uint32_t> masks = {};
    Bytes pixels;
};

Bytes MakeDds(const DdsFile& dds) {
    Bytes file = {'D', 'D', 'S', ' '};
    file.resize(128);
    const auto set = [&](size_t offset, uint32_t value) {
        for (size_t i = 0; i < 4; i++) {
            file[offset + i] = static_cast<uint8_t>(value >> (8 * i));
        }
    };
    set(4, 124);
    set(12, dds.height);
    set(16, dds.width);
    set(76, 32);
    set(80, dds.flags);
    set(84, dds.number);
    std::copy(dds.fourCc.begin(), dds.fourCc.end(), file.begin() + 84);
    set(88, dds.bitCount);
    for (size_t i = 0; i < dds.masks.size(); i++) {
        set(92 + i * 4, dds.masks[i]);
    }
    file.insert(file.end(), dds.pixels.begin(), dds.pixels.end());
    return file;
}

Bytes FirstPixels(const DdsFile& dds, int count) {
    ImageBuffer picture;
    EXPECT_TRUE(DecodeDds(MakeDds(dds), picture)) << dds.fourCc << dds.number;
    EXPECT_TRUE(picture.hasAlpha);
    CheckDamagedCopies(DecodeDds, MakeDds(dds));
    picture.pixels.resize(count * 4);
    return picture.pixels;
}

} // namespace

TEST(Dds, FilesOfOtherPrograms) {
    struct Case {
        const char* compression;
        bool hasAlpha;
        int difference;
    };
    for (const Case& c : {Case{"none", false, 0}, Case{"none", true, 0}, Case{"dxt1", false, 45},
                          Case{"dxt5", true, 45}}) {
        const ImageBuffer original = MakeTestPicture(13, 7, c.hasAlpha);
        const Bytes file = ConvertPicture(
            original, "dds",
            std::string("-define dds:mipmaps=0 -define dds:compression=") + c.compression);
        ImageBuffer picture;
        ASSERT_TRUE(DecodeDds(file, picture)) << c.compression;
        EXPECT_LE(LargestDifference(picture, original), c.difference) << c.compression;
        EXPECT_TRUE(picture.hasAlpha) << c.compression;
        CheckDamagedCopies(DecodeDds, file);
    }
}

// The first four pixels have the indices 0 to 3 of the colours, and of the levels.
TEST(Dds, Blocks) {
    const Bytes colours = {0xFF, 0xFF, 0x1F, 0x00, 0xE4, 0, 0, 0};  // white, blue
    const Bytes reversed = {0x1F, 0x00, 0xFF, 0xFF, 0xE4, 0, 0, 0}; // blue, white
    const Bytes levels = {250, 10, 0x88, 0x06, 0, 0, 0, 0};         // 250, 10 and two steps
    const Bytes rising = {10, 250, 0x88, 0x0F, 0, 0, 0, 0};         // 10, 250, 0, 255
    const auto join = [](Bytes a, const Bytes& b) {
        a.insert(a.end(), b.begin(), b.end());
        return a;
    };
    struct Case {
        std::string fourCc;
        Bytes block;
        Bytes pixels;
    };
    for (const Case& c : {
             Case{"DXT1",
                  colours,
                  {255, 255, 255, 255, 0, 0, 255, 255, 170, 170, 255, 255, 85, 85, 255, 255}},
             Case{"DXT1",
                  reversed,
                  {0, 0, 255, 255, 255, 255, 255, 255, 127, 127, 255, 255, 170, 170, 255, 0}},
             Case{"DXT3",
                  join({0x10, 0xF8, 0, 0, 0, 0, 0, 0}, reversed),
                  {0, 0, 255, 0, 255, 255, 255, 17, 85, 85, 255, 136, 170, 170, 255, 255}},
             Case{"DXT5",
                  join(levels, colours),
                  {255, 255, 255, 250, 0, 0, 255, 10, 170, 170, 255, 216, 85, 85, 255, 181}},
             Case{"DXT5",
                  join(rising, colours),
                  {255, 255, 255, 10, 0, 0, 255, 250, 170, 170, 255, 0, 85, 85, 255, 255}},
             // Divided by alpha: 255 * 256 / 250 is cut to 255, as are 170 * 256 / 216 and others.
             Case{"DXT4",
                  join(levels, colours),
                  {255, 255, 255, 250, 0, 0, 255, 10, 201, 201, 255, 216, 120, 120, 255, 181}},
             Case{"RXGB",
                  join(rising, colours),
                  {10, 252, 248, 255, 250, 0, 248, 255, 0, 168, 248, 255, 255, 84, 248, 255}},
             Case{"ATI1",
                  levels,
                  {250, 250, 250, 255, 10, 10, 10, 255, 216, 216, 216, 255, 182, 182, 182, 255}},
             // y and x; the last two are too long for a z.
             Case{"ATI2",
                  join({128, 128, 0, 0, 0, 0, 0, 0}, {255, 128, 8, 0, 0, 0, 0, 0}),
                  {255, 128, 127, 255, 128, 128, 255, 255, 255, 128, 127, 255, 255, 128, 127, 255}},
         }) {
        EXPECT_EQ(FirstPixels({.fourCc = c.fourCc, .pixels = c.block}, 4), c.pixels) << c.fourCc;
    }
}

TEST(Dds, PlainPixels) {
    const auto plain = [](uint32_t flags, uint32_t bitCount, std::vector<uint32_t> masks,
                          Bytes pixels) {
        return DdsFile{.width = 2,
                       .height = 1,
                       .flags = flags,
                       .bitCount = bitCount,
                       .masks = std::move(masks),
                       .pixels = std::move(pixels)};
    };
    const auto coded = [](uint32_t number, Bytes pixels) {
        return DdsFile{.width = 2, .height = 1, .number = number, .pixels = std::move(pixels)};
    };
    struct Case {
        const char* name;
        DdsFile dds;
        Bytes pixels;
    };
    for (const Case& c : {
             Case{"B, G, R, A",
                  plain(1, 32, {0xFF0000, 0xFF00, 0xFF, 0xFF000000}, {3, 2, 1, 4, 7, 6, 5, 8}),
                  {1, 2, 3, 4, 5, 6, 7, 8}},
             Case{"R, G, B",
                  plain(0, 24, {0xFF, 0xFF00, 0xFF0000}, {1, 2, 3, 4, 5, 6}),
                  {1, 2, 3, 255, 4, 5, 6, 255}},
             Case{"5, 5, 5 and 1 bits",
                  plain(1, 16, {0x7C00, 0x3E0, 0x1F, 0x8000}, {0xFF, 0xFF, 0x1F, 0}),
                  {248, 248, 248, 255, 0, 0, 248, 0}},
             Case{"10 bits and 2 of alpha",
                  plain(1, 32, {0x3FF00000, 0xFFC00, 0x3FF, 0xC0000000},
                        {0xFF, 3, 0, 0xC0, 0, 0, 0xF0, 0x7F}),
                  {0, 0, 255, 255, 255, 0, 0, 85}},
             Case{"luminance", plain(0x20000, 8, {0xFF}, {7, 9}), {7, 7, 7, 255, 9, 9, 9, 255}},
             Case{"luminance and alpha",
                  plain(0x20001, 16, {0xFF, 0, 0, 0xFF00}, {7, 8, 9, 10}),
                  {7, 7, 7, 8, 9, 9, 9, 10}},
             Case{"16 bits each",
                  coded(36, {0, 1, 0, 2, 0, 3, 0, 4, 0, 5, 0, 6, 0, 7, 0, 8}),
                  {1, 2, 3, 4, 5, 6, 7, 8}},
             // 1, 0.5, not a number; -1, 2, a tiny value.
             Case{"half floats",
                  coded(112, {0, 0x3C, 0, 0x38, 0, 0xBC, 0, 0x40}),
                  {255, 128, 255, 255, 0, 255, 255, 255}},
             Case{"floats",
                  coded(114, {0, 0, 0, 0x3F, 0, 0, 0xC0, 0x7F}),
                  {128, 255, 255, 255, 0, 255, 255, 255}},
         }) {
        EXPECT_EQ(FirstPixels(c.dds, 2), c.pixels) << c.name;
    }
}

TEST(Dds, Refused) {
    const Bytes good = MakeDds({.fourCc = "DXT1", .pixels = Bytes(8)});
    struct Change {
        size_t offset;
        uint8_t value;
    };
    ImageBuffer picture;
    ASSERT_TRUE(DecodeDds(good, picture));
    for (const std::vector<Change>& changes : {
             std::vector<Change>{{84, 'X'}},          // an unknown code
             std::vector<Change>{{108, 8}, {113, 2}}, // a cube map
             std::vector<Change>{{12, 0}},            // no rows
             std::vector<Change>{{24, 2}},            // a second slice that is missing
         }) {
        Bytes file = good;
        for (const Change& change : changes) {
            file[change.offset] = change.value;
        }
        EXPECT_FALSE(DecodeDds(file, picture)) << changes[0].offset;
    }
}
