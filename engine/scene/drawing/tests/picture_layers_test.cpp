#include "engine/scene/drawing/picture_layers.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <limits>

#include "platform/basics/random.h"

// As when each part is compared with all before it.
TEST(PictureLayers, ArePassedOnFromPartToPart) {
    RandomGenerator random;
    const auto between = [&random](float low, float high) {
        return low + (high - low) * static_cast<float>(NextRandom(random) % 1000) / 1000;
    };
    struct Case {
        const char* name;
        int count;
        float spread, smallest, largest;
    };
    for (const Case& c :
         {Case{"one", 1, 1, 0, 1}, Case{"few", 9, 1, 0.1f, 1}, Case{"many small", 900, 1, 0, 0.1f},
          Case{"in a corner", 900, 0.05f, 0, 0.01f}, Case{"of all sizes", 600, 2, 0, 3}}) {
        SCOPED_TRACE(c.name);
        std::vector<PicturePart> parts;
        for (int i = 0; i < c.count; i++) {
            const Vec2 place = {between(-c.spread, c.spread), between(-c.spread, c.spread)};
            const float size = between(c.smallest, c.largest);
            parts.push_back({place, {place.x + size, place.y + size / 2}, i % 3 != 0});
        }
        for (const int last : {7, 31}) {
            std::vector<int> expected;
            for (int i = 0; i < c.count; i++) {
                int layer = 0;
                for (int j = 0; j < i; j++) {
                    const PicturePart &a = parts[i], &b = parts[j];
                    if (a.lower.x < b.upper.x && b.lower.x < a.upper.x && a.lower.y < b.upper.y &&
                        b.lower.y < a.upper.y) {
                        layer = std::max(layer, expected[j] + (b.dims ? 1 : 0));
                    }
                }
                expected.push_back(std::min(layer, last));
            }
            EXPECT_EQ(FindPictureLayers(parts, last), expected) << last;
        }
    }
}

// A script may have put them anywhere.
TEST(PictureLayers, PartsBesideThePictureMayReachOnWithoutEnd) {
    constexpr float endless = std::numeric_limits<float>::infinity();
    const PicturePart part = {{-endless, -1}, {-2, 1}, true};
    EXPECT_EQ(FindPictureLayers(std::vector(4, part), 7), (std::vector{0, 1, 2, 3}));
}
