#include "engine/image/texel_filters.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <set>

#include "engine/image/colour_classes.h"
#include "engine/image/picture_shapes.h"

namespace {

using Pixel = std::array<uint8_t, 4>;

ImageBuffer Filled(int width, int height, Pixel pixel) {
    ImageBuffer picture;
    EXPECT_TRUE(CreateImage(picture, width, height));
    for (size_t i = 0; i < picture.pixels.size(); i++) {
        picture.pixels[i] = pixel[i % 4];
    }
    return picture;
}

// Red rises to the right and green downwards.
ImageBuffer Gradient(int width, int height, bool grey = false) {
    ImageBuffer picture;
    EXPECT_TRUE(CreateImage(picture, width, height, grey));
    for (int y = 0; y < height; y++) {
        for (int x = 0; x < width; x++) {
            const size_t i = size_t{1} * y * width + x;
            const auto right = static_cast<uint8_t>(255 * x / std::max(width - 1, 1));
            const auto down = static_cast<uint8_t>(255 * y / std::max(height - 1, 1));
            if (grey) {
                picture.pixels[i] = static_cast<uint8_t>((right + down) / 2);
            } else {
                std::ranges::copy(Pixel{right, down, 40, 255}, &picture.pixels[4 * i]);
            }
        }
    }
    return picture;
}

Pixel PixelAt(const ImageBuffer& picture, int x, int y) {
    Pixel pixel;
    std::copy_n(&picture.pixels[4 * (size_t{1} * y * picture.width + x)], 4, pixel.begin());
    return pixel;
}

} // namespace

TEST(TexelFilters, SinglePixels) {
    struct Case {
        const char* name;
        TexelFilter filter;
        Pixel before, after;
    };
    for (const Case& c : {
             Case{"white", TexelFilter::WhiteAlpha, {248, 248, 249, 9}, {248, 248, 249, 0}},
             Case{"not white", TexelFilter::WhiteAlpha, {248, 248, 248, 9}, {248, 248, 248, 255}},
             Case{"black", TexelFilter::BlackAlpha, {6, 6, 7, 9}, {6, 6, 7, 0}},
             Case{"red", TexelFilter::IntensityAlpha, {255, 0, 0, 9}, {255, 0, 0, 76}},
             Case{"less alpha", TexelFilter::FadeAlpha, {1, 2, 3, 255}, {1, 2, 3, 191}},
             Case{"ends stay", TexelFilter::Lighter, {0, 255, 0, 7}, {0, 255, 0, 7}},
             Case{"darker", TexelFilter::Darker, {255, 0, 10, 7}, {178, 0, 7, 7}},
             Case{"darker soft", TexelFilter::DarkerSoft, {255, 0, 10, 7}, {234, 0, 9, 7}},
             Case{"grey", TexelFilter::MoreSaturation, {90, 90, 90, 7}, {90, 90, 90, 7}},
             Case{"pure red", TexelFilter::MoreSaturation, {255, 0, 0, 7}, {255, 0, 0, 7}},
             Case{"more red", TexelFilter::SaturateRed, {100, 100, 100, 7}, {110, 100, 100, 7}},
             Case{"polynomial", TexelFilter::Polynomial, {0, 255, 0, 7}, {0, 255, 0, 7}},
         }) {
        SCOPED_TRACE(c.name);
        ImageBuffer picture = Filled(1, 1, c.before);
        FilterTexels(picture, c.filter, {});
        EXPECT_EQ(PixelAt(picture, 0, 0), c.after);
    }
}

TEST(TexelFilters, MaskKeepsTheRest) {
    const ImageBuffer before = Gradient(40, 50);
    std::vector<uint8_t> mask(40 * 50);
    std::fill(mask.begin(), mask.begin() + 800, uint8_t{255});
    const auto check = [&](const char* name, auto filter) {
        SCOPED_TRACE(name);
        ImageBuffer picture = before;
        filter(picture);
        EXPECT_TRUE(std::equal(before.pixels.begin() + 3200, before.pixels.end(),
                               picture.pixels.begin() + 3200));
        EXPECT_NE(picture.pixels, before.pixels);
    };
    check("filter", [&](ImageBuffer& p) { FilterTexels(p, TexelFilter::Darker, mask); });
    check("blur", [&](ImageBuffer& p) { BlurTexels(p, 2, mask); });
    check("contrast", [&](ImageBuffer& p) { EXPECT_TRUE(ChangeContrast(p, 1.2f, mask)); });
    check("shift", [&](ImageBuffer& p) { ShiftColours(p, {24, 0, 0}, mask); });
    std::ranges::fill(mask, uint8_t{0});
    ImageBuffer picture = before;
    EXPECT_FALSE(ChangeContrast(picture, 1.2f, mask));
}

// A blur neither moves the picture nor darkens its border.
TEST(TexelFilters, BlurStaysInPlace) {
    for (const int radius : {2, 4}) {
        for (const int side : {1, 2, 3, 33}) {
            ImageBuffer plain = Filled(side, side, {200, 100, 50, 255});
            const ImageBuffer before = plain;
            BlurTexels(plain, radius, {});
            EXPECT_EQ(plain.pixels, before.pixels) << side;
        }
        ImageBuffer dot = Filled(21, 21, {0, 0, 0, 255});
        dot.pixels[4 * (10 * 21 + 10)] = 255;
        BlurTexels(dot, radius, {});
        EXPECT_EQ(PixelAt(dot, 10, 10)[0], 255 * 12 / (radius == 2 ? 72 : 128));
        EXPECT_EQ(PixelAt(dot, 10 - radius, 10), PixelAt(dot, 10 + radius, 10));
        EXPECT_EQ(PixelAt(dot, 10, 10 - radius), PixelAt(dot, 10, 10 + radius));
        EXPECT_EQ(PixelAt(dot, 10 + radius + 1, 10)[0], 0);
    }
}

TEST(TexelFilters, ExtendedAlpha) {
    ImageBuffer opaque = Filled(4, 4, {9, 9, 9, 255});
    ExtendAlpha(opaque);
    EXPECT_EQ(PixelAt(opaque, 0, 0)[3], 255);
    ImageBuffer dot = Filled(5, 5, {9, 9, 9, 0});
    dot.pixels[4 * 12 + 3] = 255;
    ExtendAlpha(dot);
    EXPECT_EQ(PixelAt(dot, 2, 2)[3], 6);
    EXPECT_EQ(PixelAt(dot, 1, 2)[3], 0);
}

TEST(TexelFilters, GrownOutline) {
    ImageBuffer picture = Filled(5, 5, {0, 0, 0, 0});
    std::ranges::copy(Pixel{10, 20, 30, 255}, &picture.pixels[4 * 12]);
    GrowOutline(picture, {});
    EXPECT_EQ(PixelAt(picture, 1, 2), (Pixel{10, 20, 30, 255}));
    EXPECT_EQ(PixelAt(picture, 0, 2), (Pixel{0, 0, 0, 0}));
    EXPECT_EQ(PixelAt(picture, 1, 1), (Pixel{0, 0, 0, 0}));
}

// What the fast transform gives is the plain sum over the kernel.
TEST(TexelFilters, GlowHeights) {
    ImageBuffer picture = Filled(30, 25, {127, 127, 127, 0});
    for (const int pixel : {5 * 30 + 4, 5 * 30 + 5, 20 * 30 + 28}) {
        picture.pixels[4 * pixel + 3] = 255;
    }
    const ImageBuffer glow = GlowHeights(picture);
    constexpr int radius = 2; // of (30 / 12, 25 / 12)
    for (int y = 0; y < 25; y++) {
        for (int x = 0; x < 30; x++) {
            double sum = 0, weights = 0;
            for (int i = std::max(y - radius, 0); i <= std::min(y + radius, 24); i++) {
                for (int j = std::max(x - radius, 0); j <= std::min(x + radius, 29); j++) {
                    const double distance = std::min(std::hypot(i - y, j - x) / radius, 1.0);
                    const double weight = std::pow(1 - distance, 0.3);
                    sum += weight * picture.pixels[4 * (i * 30 + j) + 3];
                    weights += weight;
                }
            }
            ASSERT_NEAR(glow.pixels[y * 30 + x], sum / weights, 1.01) << x << " " << y;
        }
    }
    EXPECT_EQ(GlowHeights(Filled(11, 11, {9, 9, 9, 255})).pixels, std::vector<uint8_t>(121));
}

// Each dark pixel gets what the plain search in its square gives.
TEST(TexelFilters, DarkPixelsGetTheColoursAround) {
    ImageBuffer picture = Filled(60, 40, {0, 0, 0, 77});
    for (int i = 0; i < 40; i++) {
        std::ranges::copy(Pixel{200, 100, 50, 255}, &picture.pixels[4 * (i * 60 + 3)]);
    }
    std::ranges::copy(Pixel{5, 5, 0, 255}, &picture.pixels[4 * 50]); // neither dark nor a source
    FillDarkTexels(picture);
    EXPECT_EQ(PixelAt(picture, 59, 20), (Pixel{200, 100, 50, 77}));
    EXPECT_EQ(PixelAt(picture, 0, 0), (Pixel{200, 100, 50, 77}));
    EXPECT_EQ(PixelAt(picture, 50, 0), (Pixel{5, 5, 0, 255}));
    ImageBuffer black = Filled(3, 3, {1, 1, 1, 9});
    FillDarkTexels(black);
    EXPECT_EQ(PixelAt(black, 1, 1), (Pixel{0, 0, 0, 9}));
}

TEST(TexelFilters, Heights) {
    ImageBuffer heights = Gradient(30, 20, true);
    const ImageBuffer before = heights;
    RandomGenerator random;
    RoughenHeights(heights, 7, {}, random);
    RoughenSlopes(heights, {}, random);
    for (size_t i = 0; i < heights.pixels.size(); i++) {
        ASSERT_LE(heights.pixels[i], before.pixels[i]);
    }
    for (const bool isLarge : {false, true}) {
        ImageBuffer flat = {std::vector<uint8_t>(35, 90), 7, 5, false, true};
        SmoothHeights(flat, isLarge);
        EXPECT_EQ(flat.pixels, std::vector<uint8_t>(35, 90));
    }
    const ImageBuffer white = Filled(2, 2, {255, 255, 255, 255});
    EXPECT_EQ(HeightsOfTexture(white).pixels[0], 255);
    EXPECT_EQ(HeightsOfTexture(white, 4, 64).pixels[0], 127);
    EXPECT_EQ(HeightsOfTexture(white, 10, 64).pixels[0], 89);
}

// ---- Shapes

TEST(PictureShapes, Turned) {
    const ImageBuffer before = Gradient(8, 4);
    ImageBuffer picture = before;
    RotatePicture(picture);
    EXPECT_EQ(picture.width, 4);
    EXPECT_EQ(PixelAt(picture, 3, 0), PixelAt(before, 0, 0));
    for (int i = 0; i < 3; i++) {
        RotatePicture(picture);
    }
    EXPECT_EQ(picture.pixels, before.pixels);
    FlipPicture(picture, false);
    EXPECT_EQ(PixelAt(picture, 0, 1), PixelAt(before, 7, 1));
    FlipPicture(picture, true);
    EXPECT_EQ(PixelAt(picture, 0, 0), PixelAt(before, 7, 3));
}

TEST(PictureShapes, SmallerOnesShowAllOfThePicture) {
    for (const bool grey : {false, true}) {
        for (const int side : {100, 64, 32, 7, 2, 1}) {
            ImageBuffer picture = Gradient(100, 90, grey);
            ASSERT_TRUE(ShrinkPicture(picture, side, side));
            EXPECT_EQ(picture.width, side);
            EXPECT_EQ(picture.height, std::min(side, 90));
            if (side > 2 && !grey) {
                EXPECT_LT(PixelAt(picture, 0, 0)[0], 40);
                EXPECT_GT(PixelAt(picture, side - 1, 0)[0], 215);
            }
        }
    }
    // One white column in four: all that is drawn much smaller is a quarter grey.
    ImageBuffer stripes = Filled(256, 8, {0, 0, 0, 255});
    for (int i = 0; i < 256 * 8; i += 4) {
        std::ranges::copy(Pixel{255, 255, 255, 255}, &stripes.pixels[4 * i]);
    }
    ASSERT_TRUE(ShrinkPicture(stripes, 32, 1));
    for (int x = 0; x < 32; x++) {
        EXPECT_NEAR(PixelAt(stripes, x, 0)[0], 64, 34) << x;
    }
}

TEST(PictureShapes, SeamlessAtAnySize) {
    for (const int width : {1, 6, 12, 512, 6000}) {
        ImageBuffer picture = Gradient(width, 6);
        MakePictureSeamless(picture);
        for (int y = 0; y < 6; y++) {
            const Pixel first = PixelAt(picture, 0, y), last = PixelAt(picture, width - 1, y);
            EXPECT_NEAR(first[0], last[0], width >= 12 ? 1 : 255) << width;
        }
    }
}

TEST(PictureShapes, SeamlessInBothDirections) {
    constexpr int side = 256;
    ImageBuffer picture = Gradient(side, side);
    MakePictureSeamless(picture);
    for (int i = 0; i < side; i++) {
        EXPECT_EQ(PixelAt(picture, i, 0), PixelAt(picture, i, side - 1)) << "column " << i;
        EXPECT_EQ(PixelAt(picture, 0, i), PixelAt(picture, side - 1, i)) << "row " << i;
    }
}

TEST(PictureShapes, Tiled) {
    ImageBuffer picture = Gradient(3, 2);
    const ImageBuffer before = picture;
    EXPECT_TRUE(TilePicture(picture, true));
    EXPECT_EQ(PixelAt(picture, 5, 3), PixelAt(before, 0, 0));
    EXPECT_EQ(PixelAt(picture, 3, 2), PixelAt(before, 2, 1));
    picture = before;
    EXPECT_TRUE(TilePicture(picture, false));
    EXPECT_EQ(PixelAt(picture, 5, 3), PixelAt(before, 2, 1));
    ImageBuffer large = {std::vector<uint8_t>(4097), 4097, 1, false, true};
    EXPECT_FALSE(TilePicture(large, false));
}

TEST(PictureShapes, UpscaledKeepsColoursAndEdges) {
    for (const auto upscale : {UpscalePicture2x, UpscaleWithDetail2x}) {
        const bool isPlain = upscale == UpscalePicture2x;
        const ImageBuffer dot = upscale(Filled(1, 1, {200, 100, 50, 255}), nullptr);
        EXPECT_EQ(dot.width, 2);
        if (isPlain) {
            EXPECT_EQ(PixelAt(dot, 1, 1), (Pixel{200, 100, 50, 255}));
        }
        const ImageBuffer heights = upscale(Gradient(20, 10, true), nullptr);
        EXPECT_TRUE(heights.grey);
        EXPECT_EQ(heights.pixels.size(), 800);
        JobControl control;
        control.cancelled = true;
        EXPECT_TRUE(upscale(Gradient(20, 10), &control).pixels.empty());
    }
    ImageBuffer edge = Filled(16, 16, {30, 30, 30, 255});
    for (int i = 0; i < 256; i++) {
        edge.pixels[4 * i] = i % 16 < 8 ? 30 : 220;
    }
    const ImageBuffer larger = UpscalePicture2x(edge);
    for (int x = 4; x < 28; x++) {
        const int red = PixelAt(larger, x, 16)[0];
        EXPECT_NEAR(red, x < 16 ? 30 : 220, x == 15 || x == 16 ? 60 : 8) << x;
    }
}

TEST(ColourClasses, KnownColours) {
    EXPECT_EQ(ClassifyColour(255, 0, 0), ColourClass::Red);
    EXPECT_EQ(ClassifyColour(0, 0, 0), ColourClass::Dark);
    EXPECT_EQ(ClassifyColour(250, 250, 250), ColourClass::Grey);
    EXPECT_EQ(ClassifyColour(200, 200, 0), ColourClass::Yellow);
    EXPECT_EQ(ClassifyColour(255, 255, 0), ColourClass::Grey);
    EXPECT_EQ(ClassifyColour(128, 128, 128), ColourClass::Grey);
}
