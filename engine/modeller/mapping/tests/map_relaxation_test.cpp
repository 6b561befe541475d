#include "engine/modeller/mapping/map_relaxation.h"

#include "engine/mesh/object_merge.h"
#include "engine/mesh/tests/mesh_fixtures.h"

// The sums by rank give what moving every vertex for every short edge gives.
TEST(MapRelaxation, ExpandsAsThePlainLoop) {
    Object3D grid = MakeGrid(4);
    for (ObjectVertex& vertex : grid.vertices) {
        vertex.u = vertex.u * vertex.u + vertex.v / 7;
    }
    Object3D plain = std::move(*DuplicateObject3D(grid));
    const auto forEdges = [&](auto visit) {
        for (const ObjectFace& face : plain.faces) {
            for (int edge = 0; edge < 3; edge++) {
                const ObjectVertex a = plain.vertices[Corner(face, edge)];
                const ObjectVertex b = plain.vertices[Corner(face, (edge + 1) % 3)];
                visit(std::hypot(a.u - b.u, a.v - b.v), std::min(a.u, b.u), std::min(a.v, b.v));
            }
        }
    };
    float longest = 0;
    forEdges([&](float length, float, float) { longest = std::max(longest, length); });
    forEdges([&](float length, float u, float v) {
        const float way = std::max(0.9f * longest - length, 0.0f) * 0.002f;
        for (ObjectVertex& vertex : plain.vertices) {
            vertex.u += vertex.u > u + 1e-5f ? way : 0;
            vertex.v += vertex.v > v + 1e-5f ? way : 0;
        }
    });
    RelaxPartMapping(grid, LoadAutoMapState(grid)[0], 1, 0);
    EXPECT_GT(plain.vertices.back().v, 1.01f);
    for (int i = 0; i < VertexCount(grid); i++) {
        EXPECT_NEAR(grid.vertices[i].u, plain.vertices[i].u, 1e-5);
        EXPECT_NEAR(grid.vertices[i].v, plain.vertices[i].v, 1e-5);
    }
}

TEST(MapRelaxation, PartsGetCells) {
    for (const auto layOut : {MappingHeavenly, OrganizeMapping}) {
        const Object3D square = MakeGrid(1);
        Object3D parts;
        for (int i = 0; i < 17; i++) {
            MergeObjectInto(parts, &square);
        }
        layOut(parts);
        // The last one is alone in the fifth row of four columns.
        const ObjectVertex &low = parts.vertices[64], &high = parts.vertices[67];
        ExpectNear({low.u, low.v, 0}, {0, 0.8f, 0}, 0.01f);
        ExpectNear({high.u, high.v, 0}, {0.25f, 1, 0}, 0.01f);
    }
}

TEST(MapRelaxation, SelectionLeavesTheRest) {
    Object3D grid = MakeGrid(2);
    grid.faces.back().mark = 1;
    MappingParadizeSelection(grid);
    EXPECT_EQ(grid.vertices[1].u, 0.5f);
    EXPECT_NEAR(grid.vertices[8].u - grid.vertices[7].u, 1, 0.01);

    MappingParadize(grid);
    float sum = 0;
    for (const ObjectVertex& vertex : grid.vertices) {
        sum += vertex.u;
    }
    EXPECT_NEAR(sum, 0, 1e-5);
}
