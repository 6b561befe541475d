#include "engine/geometry/point_tests.h"

#include "engine/mesh/normals.h"
#include "engine/mesh/tests/mesh_fixtures.h"
#include "engine/mesh/transforms.h"

TEST(PointTests, OverFace) {
    Object3D grid = MakeGrid(1);
    ComputeVertexNormals(grid);
    TransformObjectVertices(grid);
    EXPECT_TRUE(PointOverFace(grid, 0, {0.2f, -9, 0.2f}));
    EXPECT_TRUE(PointOverFace(grid, 0, {0.5f, 9, 0.5f})); // on its edge
    EXPECT_FALSE(PointOverFace(grid, 0, {0.6f, 0, 0.6f}));
}

TEST(PointTests, BesideFrustum) {
    const std::array<Vec3, 5> frustum = {{{}, {-1, -1, 1}, {1, -1, 1}, {1, 1, 1}, {-1, 1, 1}}};
    for (int side = 0; side < 4; side++) {
        EXPECT_EQ(PointOutsideFrustumSide(side, {-6, 0, 5}, frustum), side == 3);
    }
}

TEST(PointTests, PrincipalAxes) {
    const Vec3 a[] = {{7, 0, 5}, {7, 1, 0}}, b[] = {{7, 0, -5}, {7, -1, 0}};
    const auto [first, second] = PrincipalAxesOfPointPairs(a, b);
    EXPECT_NEAR(std::abs(first.z), 1, 1e-5);
    EXPECT_NEAR(std::abs(second.y), 1, 1e-5);
}
