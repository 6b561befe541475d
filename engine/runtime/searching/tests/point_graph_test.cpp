#include "engine/runtime/searching/point_graph.h"

#include <gtest/gtest.h>

#include <string>

namespace {

AstarGraph MakeChain(int links) {
    AstarGraph graph;
    for (int i = 0; i <= links; i++) {
        graph.astarPoints.push_back({static_cast<float>(i), 0, 0});
        if (i > 0) {
            graph.astarLinks.push_back({i - 1, i});
        }
    }
    return graph;
}

// Squares of side 1; links to the right come before those down.
AstarGraph MakeGrid(int side) {
    AstarGraph graph;
    for (int i = 0; i < side * side; i++) {
        graph.astarPoints.push_back(
            {static_cast<float>(i % side), 0, static_cast<float>(i / side)});
        if (i % side + 1 < side) {
            graph.astarLinks.push_back({i, i + 1});
        }
        if (i + side < side * side) {
            graph.astarLinks.push_back({i, i + side});
        }
    }
    return graph;
}

TEST(PointGraph, FirstStepOfShortestWay) {
    const AstarGraph detour = {{{0, 0, 0}, {1, 0, 0}, {2, 1, 0}, {2, 0, 3}},
                               {{0, 2}, {0, 1}, {1, 2}, {3, 2}, {0, 9}, {-1, 3}}};
    const AstarGraph equalWays = {{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {1, 1, 0}, {0, 0, 0}},
                                  {{0, 4}, {0, 1}, {0, 2}, {1, 3}, {2, 3}}};
    // A detour of two links, beside a shorter way that has too many.
    AstarGraph fewerLinks = MakeChain(128);
    fewerLinks.astarPoints.push_back({64, 200, 0});
    fewerLinks.astarLinks.push_back({0, 129});
    fewerLinks.astarLinks.push_back({129, 128});
    struct Case {
        const char* name;
        AstarGraph graph;
        int start, goal, next;
    };
    for (const Case& c :
         {Case{"direct link", detour, 0, 2, 2}, Case{"over it", detour, 0, 3, 2},
          Case{"against the links", detour, 3, 1, 2}, Case{"start is the goal", detour, 1, 1, -1},
          Case{"links that lead nowhere", {{{}, {1, 0, 0}}, {{0, 7}}}, 0, 1, -1},
          Case{"first of equal ways, and no dead end without length", equalWays, 0, 3, 1},
          Case{"most links", MakeChain(127), 0, 127, 1},
          Case{"one too many", MakeChain(128), 0, 128, -1},
          Case{"a longer way of fewer links", fewerLinks, 0, 128, 129},
          Case{"grid", MakeGrid(8), 0, 63, 1}, Case{"back", MakeGrid(8), 63, 0, 55}}) {
        SCOPED_TRACE(c.name);
        EXPECT_EQ(PathLinkSearch(c.graph, c.start, c.goal), c.next);
    }
}

TEST(PointGraph, Subdivision) {
    const AstarGraph corner = {{{0, 0, 0}, {0.7f, 0, 0}, {0.7f, 0, 2.1f}}, {{0, 1}, {1, 2}}};
    AstarGraph halves = corner;
    ASSERT_TRUE(SubdivideAstarLinks(halves, 2));
    EXPECT_EQ(halves.astarPoints.size(), 3u + 6u);
    EXPECT_EQ(halves.astarLinks.size(), 8u);
    EXPECT_EQ(PathLinkSearch(halves, 0, 2), 3);
    EXPECT_NEAR(halves.astarPoints[3].x, 0.35f, 1e-6f);

    AstarGraph whole = corner;
    ASSERT_TRUE(SubdivideAstarLinks(whole, 1));
    EXPECT_EQ(whole.astarLinks.size(), 4u);

    AstarGraph tooFine = corner;
    EXPECT_FALSE(SubdivideAstarLinks(tooFine, 1000));
    EXPECT_EQ(tooFine.astarLinks.size(), 2u);

    AstarGraph withoutLength = {{{}, {}, {1, 0, 0}}, {{0, 1}, {1, 2}}};
    EXPECT_TRUE(SubdivideAstarLinks(withoutLength, 2));
    EXPECT_EQ(withoutLength.astarLinks.size(), 2u);
}

} // namespace
