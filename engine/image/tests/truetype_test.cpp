#include "engine/image/truetype.h"

#include <algorithm>
#include <map>

#include <gtest/gtest.h>

#include "platform/files/files.h"
#include "platform/files/system_fonts.h"

namespace {

using Rgba = std::array<uint8_t, 4>;

std::vector<uint8_t> FontFile(const char* name = "dejavusans.TTF") {
    return ReadWholeFile(FindSystemFont(name)).value_or(std::vector<uint8_t>());
}

Rgba PixelAt(const ImageBuffer& picture, int x, int y) {
    const uint8_t* const pixel = &picture.pixels[4 * (y * picture.width + x)];
    return {pixel[0], pixel[1], pixel[2], pixel[3]};
}

// The widths of the runs of columns with ink.
std::vector<int> Runs(const ImageBuffer& picture) {
    std::vector<int> runs;
    bool wasInked = false;
    for (int x = 0; x < picture.width; x++) {
        bool isInked = false;
        for (int y = 0; y < picture.height; y++) {
            isInked |= PixelAt(picture, x, y)[3] != 0;
        }
        if (isInked && !wasInked) {
            runs.push_back(0);
        }
        if (isInked) {
            runs.back()++;
        }
        wasInked = isInked;
    }
    return runs;
}

// Of each character, in each row.
std::map<int, std::map<int, int>> CountStrokes(const ImageBuffer& picture) {
    int character = firstFontCharacter - 1;
    std::map<int, std::map<int, int>> strokes;
    for (int x = 1; x < picture.width; x++) {
        const bool isStart = PixelAt(picture, x, 0)[3] != 0 && PixelAt(picture, x - 1, 0)[3] == 0;
        character += isStart ? 1 : 0;
        for (int y = 1; y < picture.height; y++) {
            const bool isEdge =
                PixelAt(picture, x, y)[3] > 100 && PixelAt(picture, x - 1, y)[3] <= 100;
            strokes[character][y] += isEdge ? 1 : 0;
        }
    }
    return strokes;
}

} // namespace

// Quotes have two strokes, the hard blank has none, and tiny letters fall to pieces.
TEST(TrueType, EveryCharacterIsOneRun) {
    for (const TrueTypeOptions& options :
         {TrueTypeOptions{.size = 1},
          {.size = 5},
          {.size = 20, .bold = 30, .outline = 3},
          {.size = 8, .shadowX = 40, .shadowY = 3, .shadowAlpha = 150}}) {
        const std::optional<ImageBuffer> picture = RasterizeTrueTypeFont(FontFile(), options);
        ASSERT_TRUE(picture) << options.size;
        EXPECT_EQ(Runs(*picture).size(), 223) << options.size;
    }
}

// Behind the euro sign and its like stand the dashes.
TEST(TrueType, DrawsTheCodePage) {
    const std::optional<ImageBuffer> picture = RasterizeTrueTypeFont(FontFile(), {.size = 20});
    ASSERT_TRUE(picture);
    const auto widths = Runs(*picture);
    EXPECT_GT(widths[0x97 - firstFontCharacter], widths[0x96 - firstFontCharacter]);
}

// Across the stroke of the first character, "!".
TEST(TrueType, StrokesHaveOutlineAndShadow) {
    const std::optional<ImageBuffer> plain = RasterizeTrueTypeFont(FontFile(), {.size = 20});
    const std::optional<ImageBuffer> rich =
        RasterizeTrueTypeFont(FontFile(), {.size = 20,
                                           .bold = 20,
                                           .outline = 4,
                                           .fillColour = {200, 0, 0},
                                           .outlineColour = {0, 0, 100},
                                           .shadowX = 6,
                                           .shadowY = 2,
                                           .shadowAlpha = 150});
    ASSERT_TRUE(plain && rich);
    EXPECT_EQ(Runs(*rich)[0], Runs(*plain)[0] + 4 + 2 * 2 + 3);
    EXPECT_EQ(rich->height, plain->height + 1);
    const Rgba outline = {0, 0, 100, 255};
    const Rgba expected[] = {outline, {200, 0, 0, 255}, outline, {0, 0, 0, 150}, {}};
    size_t found = 0;
    for (int x = 0; x < Runs(*rich)[0] + 3 && found < std::size(expected); x++) {
        found += PixelAt(*rich, x, rich->height / 2) == expected[found] ? 1 : 0;
    }
    EXPECT_EQ(found, std::size(expected));
}

TEST(TrueType, BoldUmlautsKeepTwoDots) {
    const std::optional<ImageBuffer> picture =
        RasterizeTrueTypeFont(FontFile(), {.size = 48, .bold = 12});
    ASSERT_TRUE(picture);
    std::map<int, std::map<int, int>> strokes = CountStrokes(*picture);
    for (const int letter : {0xc4, 0xeb, 0xef, 0xfc}) {
        const auto highest =
            std::ranges::find_if(strokes[letter], [](const auto& row) { return row.second != 0; });
        ASSERT_NE(highest, strokes[letter].end()) << letter;
        EXPECT_EQ(highest->second, 2) << letter;
    }
}

// The thin strokes of small letters hang together by the corners of their pixels.
TEST(TrueType, SmallBoldLettersHaveNoNotches) {
    const std::optional<ImageBuffer> picture =
        RasterizeTrueTypeFont(FontFile("dejavuserif.ttf"), {.size = 12, .bold = 12});
    ASSERT_TRUE(picture);
    std::map<int, std::map<int, int>> strokes = CountStrokes(*picture);
    for (const auto& [row, count] : strokes['f']) {
        EXPECT_LE(count, 1) << row;
    }
}

// Its lower bow lies between two rows of pixels, so each of them is faint.
TEST(TrueType, BoldLettersKeepFaintStrokes) {
    const std::optional<ImageBuffer> picture =
        RasterizeTrueTypeFont(FontFile("dejavuserif.ttf"), {.size = 13, .bold = 12});
    ASSERT_TRUE(picture);
    std::map<int, std::map<int, int>> strokes = CountStrokes(*picture);
    EXPECT_TRUE(std::ranges::any_of(strokes['u'], [](const auto& row) { return row.second == 1; }));
}

TEST(TrueType, RefusesWhatIsNoFont) {
    const std::vector<uint8_t> file = FontFile();
    EXPECT_FALSE(RasterizeTrueTypeFont({}, {}));
    EXPECT_FALSE(RasterizeTrueTypeFont(std::span(file).first(100), {}));
    EXPECT_FALSE(RasterizeTrueTypeFont(file, {.size = 0}));
    EXPECT_FALSE(RasterizeTrueTypeFont(file, {.shadowX = -1}));
    EXPECT_FALSE(RasterizeTrueTypeFont(file, {.outline = 100000}));
}
