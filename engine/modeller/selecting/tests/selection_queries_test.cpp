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

// Their vertices are no further apart than those of large ones may be where they meet.
TEST(SelectionQueries, SmallObjectsHaveEdgesAndVerticesOfTheirOwn) {
    const std::vector<Vec3> p = {{0, 0, 0}, {0.001f, 0, 0}, {0, 0.001f, 0}, {0.001f, 0.001f, 0}};
    const std::vector<Vec3> q = {
        {0, 0, 0}, {0.001f, 0, 0}, {0, 0.001f, 0}, {0, 0.003f, 0}, {0.001f, 0.002f, 0}};
    EXPECT_TRUE(IsBorderEdge(MakeMesh(q, {{0, 1, 2}, {3, 4, 2}}), q[1], q[2], 0));
    Object3D target = MakeMesh(p, {}), source = MakeMesh(p, {});
    source.vertices[1].keyFlag = 1;
    SelectCoincidentVertices(target, source);
    for (int i = 0; i < 4; i++) {
        EXPECT_EQ(target.vertices[i].keyFlag, i == 1 ? 1 : 0) << i;
    }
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
