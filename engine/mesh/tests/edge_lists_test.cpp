#include "engine/mesh/edge_lists.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

TEST(EdgeLists, TogglingLeavesTheOutline) {
    EdgeToggleList list;
    for (const auto& [a, b] : {std::pair{0, 1}, {1, 2}, {2, 0}, {0, 2}, {2, 3}, {3, 0}}) {
        EdgeToggle(list, a, b);
    }
    std::vector<std::pair<int, int>> outline;
    for (const MeshEdge& edge : list.entries) {
        if (!edge.removed) {
            outline.emplace_back(edge.a, edge.b);
        }
    }
    EXPECT_EQ(outline, (std::vector<std::pair<int, int>>{{0, 1}, {1, 2}, {2, 3}, {3, 0}}));
    EXPECT_EQ(EdgeToggleListFindEither(list, 2, 1), 1);
    EXPECT_EQ(EdgeTableFind(list, 1, 3), -1);
}

// Growing a surface relies on the order in which the last edges fill the gaps.
TEST(EdgeLists, LastEdgeFillsTheGap) {
    std::mt19937 random(1);
    EdgeToggleList list;
    std::vector<std::pair<int, int>> expected, removed;
    for (int step = 0; step < 2000; step++) {
        const int a = static_cast<int>(random() % 12), b = static_cast<int>(random() % 12);
        const bool once = step % 3 == 0;
        const auto joins = [&](std::pair<int, int> edge) {
            return edge == std::pair(a, b) || edge == std::pair(b, a);
        };
        const auto reversed = std::find(expected.begin(), expected.end(), std::pair(b, a));
        if (reversed != expected.end()) {
            removed.push_back(*reversed);
            *reversed = expected.back();
            expected.pop_back();
        } else if (!once || std::none_of(removed.begin(), removed.end(), joins)) {
            expected.emplace_back(a, b);
        }

        (once ? EdgeToggleOnce : EdgeToggleSwapRemove)(list, a, b);
        std::vector<std::pair<int, int>> edges;
        for (const MeshEdge& edge : list.entries) {
            edges.emplace_back(edge.a, edge.b);
        }
        ASSERT_EQ(edges, expected);
        ASSERT_EQ(list.count, static_cast<int>(expected.size()));
        const auto either = std::find_if(expected.begin(), expected.end(), joins);
        ASSERT_EQ(EdgeToggleListFindEither(list, a, b),
                  either == expected.end() ? -1 : either - expected.begin());
    }
}
