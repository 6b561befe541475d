#include "engine/image/triangle_texels.h"

#include <gtest/gtest.h>

namespace {

// Clear in its left half.
ImageBuffer HalfClear(int side) {
    ImageBuffer picture;
    EXPECT_TRUE(CreateImage(picture, side, side));
    for (int i = 0; i < side * side; i++) {
        picture.pixels[4 * i + 3] = i % side < side / 2 ? 0 : 255;
    }
    return picture;
}

MapTriangle HalfOfCell(float left, float top, float size) {
    return {{{left, top}, {left + size, top}, {left + size, top + size}}};
}

} // namespace

TEST(TriangleTexels, TransparencyOfCellsAtBorders) {
    const ImageBuffer picture = HalfClear(64);
    struct Case {
        const char* name;
        MapTriangle map;
        bool hasClear, isClear;
    };
    for (const Case& c : {Case{"first column", HalfOfCell(0, 0.75f, 0.25f), true, true},
                          Case{"second column", HalfOfCell(0.25f, 0, 0.25f), true, true},
                          Case{"third column", HalfOfCell(0.5f, 0.75f, 0.25f), false, false},
                          Case{"last column", HalfOfCell(0.75f, 0, 0.25f), false, false},
                          Case{"next repeat", HalfOfCell(1, 1, 0.25f), true, true},
                          Case{"repeat before", HalfOfCell(-0.25f, -1, 0.25f), false, false},
                          Case{"across a border", HalfOfCell(0.875f, 0, 0.25f), true, false},
                          Case{"all", HalfOfCell(0, 0, 1), true, false},
                          Case{"very many", HalfOfCell(0, 0, 1e30f), true, false},
                          Case{"in one row", HalfOfCell(0, 0.1f, 0), false, true}}) {
        SCOPED_TRACE(c.name);
        EXPECT_EQ(UvTriangleHasTransparentTexels(picture, c.map), c.hasClear);
        EXPECT_EQ(UvTriangleFullyTransparent(picture, c.map), c.isClear);
    }
    // A quarter of this triangle is clear.
    EXPECT_TRUE(UvTriangleTransparentShareExceeds(picture, HalfOfCell(0, 0, 1), 0.2f));
    EXPECT_FALSE(UvTriangleTransparentShareExceeds(picture, HalfOfCell(0, 0, 1), 0.3f));
}
