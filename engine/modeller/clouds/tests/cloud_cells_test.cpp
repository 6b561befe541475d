#include "engine/modeller/clouds/cloud_cells.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/modeller/clouds/tests/cloud_fixtures.h"
#include "engine/shapes/spheres.h"

namespace {

void Move(std::vector<Vec3>& points, const Vec3& shift) {
    for (Vec3& point : points) {
        point += shift;
    }
}

} // namespace

// Wherever the cloud stands, and however many points it has.
TEST(CloudCells, StraysAreSparse) {
    for (const int count : {3000, 100000}) {
        for (const Vec3& place : {Vec3(), Vec3{300, -200, 100}}) {
            std::vector<Vec3> points = SampleEgg(count, 0.002f).points;
            const Vec3 strays[] = {{3, 0, 0}, {0, 4, 1}, {0.02f, 4, 1}, {-2, -3, -1}};
            points.insert(points.end(), std::begin(strays), std::end(strays));
            Move(points, place);
            const std::vector<uint8_t> sparse = FindSparsePoints(points, 7);
            EXPECT_EQ(std::count(sparse.end() - 4, sparse.end(), 1), 4);
            EXPECT_LT(std::count(sparse.begin(), sparse.end() - 4, 1), count / 100);
        }
    }
    EXPECT_EQ(FindSparsePoints(std::vector<Vec3>{{1, 1, 1}, {1.1f, 1, 1}}, 7),
              (std::vector<uint8_t>{1, 1}));
    EXPECT_TRUE(FindSparsePoints({}, 7).empty());
}

TEST(CloudCells, NormalsAgainstASurface) {
    Object3D ball;
    CreateSphereMeshClosed(ball, 1, 24);
    ComputeVertexNormals(ball);
    std::vector<Vec3> points, normals;
    for (const ObjectVertex& vertex : ball.vertices) {
        points.push_back(Position(vertex));
        normals.push_back(vertex.y > 0.5f ? -vertex.normal : vertex.normal);
    }
    const std::vector<uint8_t> against =
        FindNormalsAgainstSurface(points, normals, ball, 100, -0.1f);
    for (size_t i = 0; i < points.size(); i++) {
        EXPECT_EQ(against[i] != 0, points[i].y > 0.5f);
    }
}
