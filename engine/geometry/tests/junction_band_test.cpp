#include "engine/geometry/junction_band.h"

#include <gtest/gtest.h>

#include "engine/mesh/object3d.h"

namespace {

const TriangleCorners floorTriangle = {Vec3{0, 0, 0}, Vec3{2, 0, 0}, Vec3{0, 0, 2}};

// Two squares above each other; their points are 0 to 3 and 4 to 7.
JunctionBand MakeBandBetweenSquares(const Object3D& obstacle) {
    BoundaryLoop lower{{{0, 0, 0}, {2, 0, 0}, {2, 0, 2}, {0, 0, 2}}, std::vector<Vec3>(4)};
    BoundaryLoop upper{{{0, 2, 0}, {0, 2, 2}, {2, 2, 2}, {2, 2, 0}}, std::vector<Vec3>(4)};
    return MakeJunctionBand(std::array{lower, upper}, obstacle, Object3D(), nullptr);
}

} // namespace

TEST(JunctionBand, SegmentsCrossOnlyTheInside) {
    struct Case {
        const char* name;
        Vec3 from, to;
        bool crosses;
    };
    for (const Case& c : {
             Case{"through", {0.5f, -1, 0.5f}, {0.5f, 1, 0.5f}, true},
             Case{"back", {0.5f, 1, 0.5f}, {0.5f, -1, 0.5f}, true},
             Case{"on a side", {1, -1, 0}, {1, 1, 0}, false},
             Case{"beside", {3, -1, 1}, {3, 1, 1}, false},
             Case{"too short", {0.5f, 1, 0.5f}, {0.5f, 0.5f, 0.5f}, false},
             Case{"ends on it", {0.5f, 1, 0.5f}, {0.5f, 0, 0.5f}, false},
             Case{"in its plane", {-1, 0, 0.5f}, {3, 0, 0.5f}, false},
         }) {
        EXPECT_EQ(SegmentCrossesTriangle(floorTriangle, c.from, c.to, TINY_EPSILON), c.crosses)
            << c.name;
    }
    const TriangleCorners flat = {Vec3{0, 0, 0}, Vec3{1, 0, 0}, Vec3{2, 0, 0}};
    EXPECT_FALSE(SegmentCrossesTriangle(flat, {1, -1, 0}, {1, 1, 0}, TINY_EPSILON));
}

TEST(JunctionBand, RejectsTrianglesThatDoNotFit) {
    JunctionBand band = MakeBandBetweenSquares(Object3D());
    ASSERT_TRUE(AddTriangle(band, {0, 1, 4}));
    struct Case {
        const char* name;
        JunctionTriangle triangle;
        bool rejected;
    };
    for (const Case& c : {
             Case{"shares a side", {7, 4, 1}, false},
             Case{"no area", {1, 2, 1}, true},
             Case{"there already", {1, 4, 0}, true},
             Case{"there already, turned round", {0, 4, 1}, true},
             Case{"second one on an edge", {0, 1, 7}, true},
             Case{"against the border", {2, 1, 7}, true},
             Case{"side in the same direction", {1, 4, 6}, true},
             Case{"crosses the band", {3, 0, 7}, false},
         }) {
        EXPECT_EQ(CandidateRejected(band, c.triangle), c.rejected) << c.name;
    }
}

TEST(JunctionBand, KnowsItsSides) {
    JunctionBand band = MakeBandBetweenSquares(Object3D());
    EXPECT_TRUE(StripTouchRejected(band, 1, 2, 7)); // nothing to go on from
    ASSERT_TRUE(AddTriangle(band, {0, 1, 4}));
    ASSERT_TRUE(AddTriangle(band, {2, 3, 6}));
    EXPECT_TRUE(ListHasDirectedEdge(band, 1, 4));
    EXPECT_FALSE(ListHasDirectedEdge(band, 4, 1));
    EXPECT_TRUE(ListHasEdge(band, 4, 1));
    EXPECT_FALSE(StripTouchRejected(band, 1, 2, 4));
    EXPECT_TRUE(StripTouchRejected(band, 1, 2, 7));
    EXPECT_FALSE(HoleClosable(band, 1, 2, 4));
    ASSERT_TRUE(AddTriangle(band, {6, 4, 2}) || AddTriangle(band, {4, 6, 2}));
    EXPECT_TRUE(HoleClosable(band, 1, 2, 4));
    EXPECT_TRUE(CornerClear(band, 3, {4, 2}));
    EXPECT_FALSE(CornerClear(band, 0, {4, 2}));
}
