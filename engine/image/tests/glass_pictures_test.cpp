#include "engine/image/glass_pictures.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <vector>

#include <gtest/gtest.h>

TEST(GlassPictures, TellPanesFromLeaves) {
    constexpr int width = 96, height = 64;
    struct Case {
        const char* name;
        std::function<int(int, int)> alpha;
        bool isGlass, hasPanes, isSeenThrough;
    };
    // Round leaves with soft edges.
    const auto leaves = [](int x, int y) {
        const float distance =
            std::hypot(static_cast<float>(x % 32 - 16), static_cast<float>(y % 32 - 16));
        return static_cast<int>(255 * std::clamp((15 - distance) / 5, 0.0f, 1.0f));
    };
    for (const Case& c :
         {Case{"wall", [](int, int) { return 255; }, false, false, false},
          {"pane", [](int, int) { return 90; }, true, true, true},
          {"curtain", [](int, int) { return 180; }, false, false, true},
          {"window", [](int x, int y) { return x % 48 < 8 || y < 8 ? 255 : 60; }, false, true,
           true},
          {"fence", [](int x, int) { return x % 16 < 4 ? 255 : 0; }, false, false, false},
          {"leaves", leaves, false, false, false}}) {
        SCOPED_TRACE(c.name);
        std::vector<uint8_t> pixels;
        for (int i = 0; i < width * height; i++) {
            const auto alpha = static_cast<uint8_t>(c.alpha(i % width, i / width));
            pixels.insert(pixels.end(), {200, 200, 200, alpha});
        }
        EXPECT_EQ(IsPictureOfGlass(pixels), c.isGlass);
        EXPECT_EQ(HasClearAreas(pixels, width, glassAlpha), c.hasPanes);
        EXPECT_EQ(HasClearAreas(pixels, width, 240), c.isSeenThrough);
    }
    EXPECT_FALSE(HasClearAreas({}, 0, glassAlpha));
}
