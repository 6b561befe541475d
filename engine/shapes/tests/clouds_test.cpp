#include "engine/shapes/clouds.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <set>

#include "engine/mesh/object3d.h"

TEST(Clouds, AreTheSameForTheSameNumbers) {
    EXPECT_EQ(CloudHeights({}), CloudHeights({}));
    EXPECT_NE(CloudHeights({}), CloudHeights({.seed = 667}));
    Object3D clouds;
    CreateCloudMesh(clouds, {});
    EXPECT_GT(FaceCount(clouds), 0);
    EXPECT_EQ(VertexCount(clouds), 2 * FaceCount(clouds));
}

TEST(Clouds, RepeatAndBearAnySize) {
    const CloudOptions options = {.width = 33, .height = 20, .isRepeatable = true};
    const std::vector<uint8_t> heights = CloudHeights(options);
    for (int x = 0; x < 16; x++) {
        EXPECT_EQ(heights[33 * 3 + x], heights[33 * 16 + 32 - x]) << x;
    }
    for (const int side : {-5, 0, 1, 2, 3, maximumCloudSide + 1, 1 << 30}) {
        Object3D clouds;
        CreateCloudMesh(clouds, {.width = side, .height = side, .low = 300, .high = -4});
        EXPECT_TRUE(clouds.faces.empty()) << side;
    }
}

TEST(Clouds, OfMirroredHeightsAreSymmetric) {
    Object3D clouds;
    CreateCloudMesh(clouds, {.isRepeatable = true});
    std::array<std::multiset<float>, 4> sides; // left, right, front, back
    for (const ObjectVertex& vertex : clouds.vertices) {
        sides[vertex.x < 0 ? 0 : 1].insert(std::abs(vertex.x));
        sides[vertex.z < 0 ? 2 : 3].insert(std::abs(vertex.z));
    }
    ASSERT_GT(FaceCount(clouds), 0);
    EXPECT_EQ(sides[0], sides[1]);
    EXPECT_EQ(sides[2], sides[3]);
}
