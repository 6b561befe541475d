#include "engine/geometry/depth_map.h"

#include <gtest/gtest.h>

#include "engine/mesh/tests/mesh_fixtures.h"

// Up is -y. A slope that rises along x, over the half of the picture with the least z.
TEST(DepthMap, TheHeightsOfAnObjectMakeAPicture) {
    Object3D slope = MakeMesh({{0, 0, 0}, {8, -4, 0}, {8, -4, 4}, {0, 0, 4}, {0, 0, 8}},
                              {{0, 1, 2}, {0, 2, 3}, {3, 4, 4}});
    const std::vector<uint8_t> heights = RenderObjectHeightMap(slope, 16, 8);
    ASSERT_EQ(heights.size(), 16 * 8);
    for (int x = 0; x < 16; x++) {
        EXPECT_NEAR(heights[16 + x], 255 * x / 16, 17) << x;
        EXPECT_EQ(heights[6 * 16 + x], 0) << x;
    }
    EXPECT_EQ(RenderObjectHeightMap(Object3D(), 2, 1), (std::vector<uint8_t>{0, 0}));
}
