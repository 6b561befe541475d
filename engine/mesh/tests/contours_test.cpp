#include "engine/mesh/contours.h"

#include <gtest/gtest.h>

#include <algorithm>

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

    // The middle of a side stays where flagged and other vertices meet.
    for (const int flagged : {0, 1, 2}) {
        for (int i = 0; i < 3; i++) {
            vertices[i].keyFlag = i < flagged ? 1 : 0;
        }
        Contour contour = {0, 1, 2, 3, 4};
        SimplifyContourByKeyFlag(contour, vertices);
        EXPECT_EQ(contour.size(), flagged == 0 ? 4u : 5u);
    }
}

TEST(Contours, TurnAndInside) {
    // Clockwise, seen from the tip of +z; a notch reaches into the middle.
    const auto vertices = MakeVertices({{0, 0, 0},
                                        {0, 4, 0},
                                        {2, 1, 0},
                                        {4, 4, 0},
                                        {4, 0, 0},
                                        {2, 3, 5},
                                        {0.5f, 0.5f, 5},
                                        {2, 0, 5}});
    const Vec3 normal = {0, 0, 1};
    const Contour contour = {0, 1, 2, 3, 4};
    Contour reversed = contour;
    std::reverse(reversed.begin(), reversed.end());
    EXPECT_EQ(ContourTurnSign(contour, 1, vertices, normal), 0);
    EXPECT_EQ(ContourTurnSign(contour, -1, vertices, normal), 1);
    EXPECT_EQ(ContourTurnSign(reversed, 1, vertices, normal), 1);
    EXPECT_EQ(ContourTurnSign({0, 1}, -1, vertices, normal), 0);

    EXPECT_TRUE(ContourHasNoPointInside(contour, vertices, normal, {5}));
    EXPECT_FALSE(ContourHasNoPointInside(contour, vertices, normal, {5, 6}));
    EXPECT_FALSE(ContourHasNoPointInside(contour, vertices, normal, {7}));
    EXPECT_TRUE(ContourHasNoPointInside(reversed, vertices, normal, {6}));
    EXPECT_FALSE(ContourHasNoPointInside(reversed, vertices, normal, {5}));
}

TEST(Contours, SpliceRunsRoundTheHoleAndBack) {
    Contour outer = {0, 1, 2, 3};
    SplicePointerListContour(outer, 1, {10, 11, 12}, 1);
    EXPECT_EQ(outer, (Contour{0, 1, 11, 12, 10, 11, 1, 2, 3}));
}
