#include "engine/render/bitmap_font.h"

#include "engine/render/tests/device_test.h"

namespace {

// Red blocks of these widths, two columns apart.
ImageBuffer Blocks(const std::vector<int>& widths, int height, uint8_t alpha = 255) {
    ImageBuffer picture = {.height = height};
    for (int y = 0; y < height; y++) {
        for (const int width : widths) {
            for (int x = 0; x < width + 2; x++) {
                picture.pixels.insert(picture.pixels.end(),
                                      {255, 0, 0, x < width ? alpha : uint8_t{0}});
            }
        }
    }
    picture.width = static_cast<int>(picture.pixels.size()) / 4 / height;
    return picture;
}

} // namespace

TEST_F(DeviceTest, FontsFindTheirGlyphs) {
    struct Case {
        std::vector<int> blocks;
        std::string_view text;
        float width; // with one pixel behind each glyph
    };
    for (const Case& c : {Case{{3, 5, 7}, "b", 8},
                          {{3, 5, 7}, "a b", 4 + 4 + 8},
                          {{3, 5, 7}, "?", 4},
                          {{3, 1, 1, 7}, "\"", 5},
                          {{3, 1, 1, 7}, "b", 8},
                          {{3, 5}, "b", 1}}) {
        BitmapFont font;
        ASSERT_TRUE(BuildFontFromImage(font, device, Blocks(c.blocks, 4), "a\"b", 10));
        EXPECT_EQ(MeasureFontTextScaled(font, c.text, 2), 2 * c.width) << c.text;
    }
    BitmapFont font;
    EXPECT_FALSE(BuildFontFromImage(font, device, {}, "a", 10));
    EXPECT_FALSE(BuildFontFromImage(font, device, Blocks({fontPageSize}, 1), "a", 10));
    EXPECT_FALSE(BuildFontFromImage(font, device, Blocks({1}, fontPageSize), "a", 10));
    DrawFontText(font, 0, 0, "nothing", 1, 1, 1, 1);
}

// The last glyph has no room beside or below the others.
TEST_F(DeviceTest, FontsDrawFromAllTheirPages) {
    BitmapFont font;
    ASSERT_TRUE(BuildFontFromImage(font, device, Blocks({10, 2030, 20}, 1100, 100), "abc", 10));
    EXPECT_EQ(font.lastPage, 1);
    ClearTargetBlack(device);
    SetRenderState(device, renderBlend, blendAlpha);
    font.blankWidth = 9;
    DrawFontText(font, 4, 8, "a c", 1, 1, 1, 1);
    Flush2DBatch(device);
    for (const auto& [x, red] :
         {std::pair{2, 0}, {8, 200}, {19, 0}, {26, 200}, {42, 200}, {46, 0}}) {
        EXPECT_NEAR(At(x, 20)[0], red, 1) << x;
    }
    EXPECT_EQ(At(8, 6)[0], 0);
}

// Two strips, on a page that is only as high as they need.
TEST_F(DeviceTest, SmallFontsTakeLittleMemory) {
    BitmapFont font;
    ASSERT_TRUE(BuildFontFromImage(font, device, Blocks({2040, 20}, 20), "ab", 10));
    EXPECT_EQ(device.textures->slots[10].texture->height, 64);
    ClearTargetBlack(device);
    SetRenderState(device, renderBlend, blendAlpha);
    DrawFontText(font, 4, 8, "b", 1, 1, 1, 1);
    Flush2DBatch(device);
    for (const auto& [y, red] : {std::pair{6, 0}, {9, 255}, {26, 255}, {29, 0}}) {
        EXPECT_EQ(At(12, y)[0], red) << y;
    }
}

TEST_F(DeviceTest, FontsDrawInCellsAndUpwards) {
    ImageBuffer picture = Blocks({4, 12}, 8);
    // The left half of the "1" is black.
    for (size_t i = 0; i < picture.pixels.size(); i += 4) {
        picture.pixels[i] = i / 4 % 20 >= 6 && i / 4 % 20 < 12 ? 0 : 255;
    }
    BitmapFont font;
    ASSERT_TRUE(BuildFontFromImage(font, device, picture, "01", 10));
    EXPECT_EQ(MeasureFontTextFixedPitch(font, "0 1"), 13 + 4 + 13);
    ClearTargetBlack(device);
    DrawFontTextVertical(font, 40, 40, "1", 1, 1, 1, 1);
    DrawFontTextFixedPitch(font, 0, 0, "00", 1, 1, 1, 1);
    Flush2DBatch(device);
    for (const auto& [x, red] : {std::pair{2, 0}, {10, 255}, {15, 0}, {23, 255}}) {
        EXPECT_EQ(At(x, 4)[0], red) << x;
    }
    EXPECT_EQ(At(44, 37)[0], 0);
    EXPECT_EQ(At(44, 31)[0], 255);
}
