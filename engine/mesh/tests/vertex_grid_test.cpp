#include "engine/mesh/vertex_grid.h"

#include <gtest/gtest.h>

#include <set>

#include "engine/mesh/tests/mesh_fixtures.h"

// Flat and cubic objects, where axes tie or have no extent.
TEST(VertexGrid, HoldsEveryVertex) {
    const std::array<Object3D, 3> objects = {MakeGrid(50), MakeSplitCube(),
                                             MakeRandomMesh(500, 900, 30, 1)};
    for (const Object3D& object : objects) {
        for (const VertexGridMode mode : {VertexGridMode::WithBorders, VertexGridMode::Finest}) {
            VertexGrid grid;
            BuildVertexGrid(grid, object, mode);
            const PackedArray<int>& items = grid.cells.items;
            EXPECT_EQ(std::set<int>(items.begin(), items.end()).size(), object.vertices.size());
            EXPECT_GE(std::min({grid.nx, grid.ny, grid.nz}), 1);
            if (mode == VertexGridMode::Finest) {
                EXPECT_EQ(std::max({grid.nx, grid.ny, grid.nz}), 64);
                EXPECT_EQ(items.size(), object.vertices.size());
            }
        }
    }
}

TEST(PointGrid, TheFarCornerIsInTheLastCell) {
    PointGrid grid;
    BuildPointGrid(grid, std::vector<Vec3>{{1, 1, 1}, {5, 4, 1}}, 1);
    EXPECT_EQ(std::tuple(grid.nx, grid.ny, grid.nz), std::tuple(2, 2, 1));
    ASSERT_EQ(grid.cells[3].size(), 1U);
    EXPECT_EQ(grid.cells[3][0], 1);
    BuildPointGrid(grid, std::vector<Vec3>(3), 1);
    EXPECT_EQ(grid.cells[0].size(), 3U);
}
