#include "engine/mesh/mapping.h"

#include <gtest/gtest.h>

#include "engine/mesh/tests/mesh_fixtures.h"

TEST(Mapping, ChangesMarkedFacesOrAll) {
    Object3D grid = MakeGrid(2);
    MapInvertU(grid);
    EXPECT_EQ(grid.vertices[0].u, 1);
    EXPECT_EQ(grid.vertices[8].u, 0);

    grid.faces[0].mark = 7; // vertices 0, 1 and 3
    MapInvertV(grid);
    EXPECT_EQ(grid.vertices[0].v, 1);
    EXPECT_EQ(grid.vertices[3].v, 0.5f);
    EXPECT_EQ(grid.vertices[8].v, 1);
    EXPECT_EQ(grid.faces[0].tag, 7);
    EXPECT_EQ(grid.faces[1].tag, 0);
}
