#include "engine/render/builtin_textures.h"

#include "engine/render/tests/device_test.h"

namespace {

class BuiltInTexturesTest : public DeviceTest {
protected:
    Pixel PixelOf(int texture, int width, int x, int y) {
        const TextureSlot* slot = GetTextureSlot(*device.textures, texture);
        if (slot == nullptr) {
            return {-1, -1, -1, -1};
        }
        const uint8_t* pixel = &slot->pixels->front()[size_t{4} * (y * width + x)];
        return {pixel[0], pixel[1], pixel[2], pixel[3]};
    }
};

} // namespace

TEST_F(BuiltInTexturesTest, Pixels) {
    SetTextureTableName(device, "MINE");
    EnsureBuiltInTextures(device);
    EXPECT_EQ(TextureTableName(device), "MINE");
    struct Case {
        int texture, width, x, y;
        Pixel pixel;
    };
    for (const Case& c : {Case{discTexture, 128, 96, 64, {127, 127, 127, 63}},
                          Case{discTexture, 128, 0, 0, {0, 0, 0, 0}},
                          Case{whiteTexture, 32, 31, 31, {255, 255, 255, 255}},
                          Case{pointTexture, 64, 32, 32, {255, 255, 255, 178}},
                          Case{pointTexture, 64, 32, 62, {255, 255, 255, 0}},
                          Case{brushTexture, 256, 128, 100, {255, 255, 255, 255}},
                          Case{softBrushTexture, 256, 128, 48, {0, 0, 0, 35}},
                          Case{transparencyTexture, 128, 40, 8, {170, 170, 170, 255}},
                          Case{transparencyTexture, 128, 40, 40, {100, 100, 100, 255}},
                          Case{domeTexture, 256, 128, 128, {128, 128, 255, 255}},
                          Case{firstPlainTexture + 3, 16, 3, 3, {255, 0, 255, 255}}}) {
        EXPECT_EQ(PixelOf(c.texture, c.width, c.x, c.y), c.pixel) << c.texture;
    }
    EXPECT_EQ(PixelOf(noiseTexture, 256, 45, 23)[1], PixelOf(noiseTexture, 256, 4, 4)[0]);
}

TEST_F(BuiltInTexturesTest, AreInTheTablesThatShareThem) {
    EnsureBuiltInTextures(device);
    MakeTexture(5, {1, 2, 3, 255});
    TextureManager other;
    ShareProgramTextures(*device.textures, other);
    EXPECT_NE(GetTextureSlot(other, discTexture), nullptr);
    EXPECT_NE(GetTextureSlot(other, whiteTexture), nullptr);
    EXPECT_EQ(GetTextureSlot(other, 5), nullptr);
}

TEST(Environment, DarkCopy) {
    const ImageBuffer dark = DarkenEnvironment(
        {.pixels = {255, 128, 0, 7}, .width = 1, .height = 1, .hasAlpha = true});
    EXPECT_EQ(dark.pixels, (std::vector<uint8_t>{253, 32, 0, 255}));
}
