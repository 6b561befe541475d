#include "engine/mesh/contours.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "engine/mesh/object3d.h"

namespace {

std::vector<ObjectVertex> MakeVertices(const std::vector<Vec3>& positions) {
    std::vector<ObjectVertex> vertices(positions.size());
    for (size_t i = 0; i < positions.size(); i++) {
        SetPosition(vertices[i], positions[i]);
    }
    return vertices;
}

} // namespace

TEST(Contours, SimplifyDropsNeedlessPoints) {
    // A square with a point in the middle of a side, a spike, and points 0.0005 apart.
    auto vertices = MakeVertices(
        {{0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {2, 2, 0}, {0, 2, 0}, {-1, 2, 0}, {2, 0.0005f, 0}});
    const struct {
        Contour contour, simple;
        float lengthScale = 1;
    } cases[] = {
        {{0, 1, 2, 3, 4}, {0, 2, 3, 4}},
        {{1, 2, 3, 4, 0}, {2, 3, 4, 0}},
        {{0, 2, 2, 3, 4, 4}, {0, 2, 3, 4}},
        {{0, 2, 3, 4, 5, 4}, {0, 2, 3, 4}},
        {{0, 2, 6, 3, 4}, {0, 2, 3, 4}},
        {{2, 3, 2}, {2}},
        {{1, 2}, {1, 2}},
        {{0, 2, 6, 4}, {0, 2, 6, 4}},
        {{0, 2, 6, 4}, {0, 6, 4}, 100},
    };
    for (const auto& c : cases) {
        const ScopedValue scale(minimumLengthScale, c.lengthScale);
        Contour contour = c.contour;
        SimplifyContour(contour, vertices);
        EXPECT_EQ(contour, c.simple);
    }
}
