#include "engine/image/image_in_quad.h"

#include <gtest/gtest.h>

namespace {

ImageBuffer Filled(int width, int height, const std::array<uint8_t, 4>& pixel) {
    ImageBuffer image;
    EXPECT_TRUE(CreateImage(image, width, height));
    for (size_t i = 0; i < image.pixels.size(); i++) {
        image.pixels[i] = pixel[i % 4];
    }
    return image;
}

int RedAt(const ImageBuffer& image, int x, int y) {
    return image.pixels[4 * (static_cast<size_t>(y) * image.width + x)];
}

} // namespace

TEST(ImageInQuad, CoversWhatItsCornersSay) {
    struct Case {
        const char* name;
        std::array<PixelPlace, 4> corners;
        std::vector<PixelPlace> inside, outside;
    };
    for (const Case& c : {
             Case{"all of it", {{{0, 0}, {16, 0}, {16, 16}, {0, 16}}}, {{0, 0}, {15, 15}}, {}},
             Case{"half-open rows",
                  {{{2, 10}, {6, 10}, {6, 14}, {2, 14}}},
                  {{2, 10}, {5, 13}},
                  {{2, 9}, {2, 14}, {6, 10}, {1, 10}}},
             Case{"a diamond",
                  {{{8, 0}, {16, 8}, {8, 16}, {0, 8}}},
                  {{8, 2}, {8, 8}, {14, 8}},
                  {{1, 1}, {14, 14}}},
             Case{"partly outside",
                  {{{-2000000000, -2000000000},
                    {2000000000, -2000000000},
                    {2000000000, 2000000000},
                    {-2000000000, 2000000000}}},
                  {{0, 0}, {15, 15}},
                  {}},
             Case{"nothing", {{{3, 3}, {3, 3}, {3, 3}, {3, 3}}}, {}, {{3, 3}}},
         }) {
        SCOPED_TRACE(c.name);
        ImageBuffer target = Filled(16, 16, {0, 0, 0, 255});
        MapImageToQuad(c.corners, target, Filled(4, 4, {200, 0, 0, 255}), false);
        for (const PixelPlace& place : c.inside) {
            EXPECT_EQ(RedAt(target, place.x, place.y), 200 * 255 >> 8);
        }
        for (const PixelPlace& place : c.outside) {
            EXPECT_EQ(RedAt(target, place.x, place.y), 0);
        }
    }
}

TEST(ImageInQuad, BlendsByAlphaOrBrightness) {
    constexpr std::array<PixelPlace, 4> all = {{{0, 0}, {4, 0}, {4, 4}, {0, 4}}};
    struct Case {
        const char* name;
        std::array<uint8_t, 4> source;
        bool darkMode;
        int red;
    };
    for (const Case& c : {Case{"transparent", {255, 255, 255, 0}, false, 100 * 255 >> 8},
                          Case{"dark and black", {0, 0, 0, 255}, true, 100 * 255 >> 8},
                          Case{"dark and white", {255, 255, 255, 0}, true, 255 * 255 >> 8}}) {
        ImageBuffer target = Filled(4, 4, {100, 100, 100, 100});
        MapImageToQuad(all, target, Filled(8, 8, c.source), c.darkMode);
        EXPECT_EQ(RedAt(target, 1, 1), c.red) << c.name;
    }
}
