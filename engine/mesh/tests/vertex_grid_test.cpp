#include "engine/mesh/vertex_grid.h"

#include <gtest/gtest.h>

#include <tuple>
#include <vector>

TEST(PointGrid, TheFarCornerIsInTheLastCell) {
    PointGrid grid;
    BuildPointGrid(grid, std::vector<Vec3>{{1, 1, 1}, {5, 4, 1}}, 1);
    EXPECT_EQ(std::tuple(grid.nx, grid.ny, grid.nz), std::tuple(2, 2, 1));
    ASSERT_EQ(grid.cells[3].size(), 1U);
    EXPECT_EQ(grid.cells[3][0], 1);
    BuildPointGrid(grid, std::vector<Vec3>(3), 1);
    EXPECT_EQ(grid.cells[0].size(), 3U);
}
