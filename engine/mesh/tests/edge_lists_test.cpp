#include "engine/mesh/edge_lists.h"

#include <gtest/gtest.h>

#include <utility>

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
    EXPECT_EQ(EdgeToggleListFindEither(list, 1, 3), -1);
}
