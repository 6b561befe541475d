#include "engine/modeller/selecting/selection_queries.h"

#include "engine/mesh/tests/mesh_fixtures.h"

TEST(SelectionQueries, AnEdgeIsInnerWhenAnotherRunsBack) {
    const std::vector<Vec3> p = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {1, 1, 0}};
    const Object3D sound = MakeMesh(p, {{0, 1, 2}, {2, 1, 3}});
    EXPECT_FALSE(IsBorderEdge(sound, p[1], p[2], 0));
    EXPECT_TRUE(IsBorderEdge(sound, p[0], p[1], 0));
    EXPECT_TRUE(IsBorderEdge(sound, p[1], p[1], 0));
    EXPECT_TRUE(IsBorderEdge(MakeMesh(p, {{0, 1, 2}, {1, 2, 3}}), p[1], p[2], 0));
}

TEST(SelectionQueries, VerticesCoincideInTheWorld) {
    Object3D target = MakeMesh({{0, 0, 0}, {5, 0, 0}, {6, 0, 0}, {7.002f, 0, 0}}, {});
    Object3D source = MakeMesh({{2, 0, 0}, {1, 0, 0}, {0, 0, 0}}, {});
    source.x = 5;
    target.vertices[0].keyFlag = source.vertices[0].keyFlag = source.vertices[2].keyFlag = 1;
    SelectCoincidentVertices(target, source);
    for (int i = 0; i < 4; i++) {
        EXPECT_EQ(target.vertices[i].keyFlag, i % 2) << i;
    }
}
