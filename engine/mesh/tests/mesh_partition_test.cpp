#include "engine/mesh/mesh_partition.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "engine/mesh/normals.h"
#include "engine/mesh/static_mesh_collider.h"
#include "engine/mesh/tests/mesh_fixtures.h"

namespace {

const MeshPartitionNode& LeafAt(const MeshPartition& partition, const Vec3& point) {
    const MeshPartitionNode* node = partition.root.get();
    while (node->front) {
        node = PlaneDistance(node->plane, point) > 0 ? node->front.get() : node->back.get();
    }
    return *node;
}

size_t MostFaces(const MeshPartitionNode& node) {
    return node.front ? std::max(MostFaces(*node.front), MostFaces(*node.back)) : node.faces.size();
}

} // namespace

TEST(MeshPartition, LeafOfAPointHoldsTheFacesThere) {
    std::mt19937 random(2);
    const Object3D mesh = MakeRandomMesh(100, 200, 20, 3);
    for (const bool twoAxes : {false, true}) {
        for (const int depth : {0, 1, 9, 100000}) {
            MeshPartition partition;
            BuildMeshFacePartition(partition, depth, mesh, {.limit = 0.5f, .twoAxes = twoAxes});
            for (int i = 0; i < 2000; i++) {
                const int face = static_cast<int>(random() % 200);
                const auto [a, b, c] = FaceCorners(mesh, mesh.faces[face]);
                const float u = static_cast<float>(random() % 500) / 1000;
                const float v = static_cast<float>(random() % 500) / 1000;
                const auto& faces = LeafAt(partition, a + (b - a) * u + (c - a) * v).faces;
                ASSERT_TRUE(std::find(faces.begin(), faces.end(), face) != faces.end());
            }
            EXPECT_EQ(MostFaces(*partition.root) == 200, depth == 0);
        }
    }
    MeshPartition none;
    BuildMeshFacePartition(none, 5, Object3D());
    EXPECT_EQ(none.root, nullptr);
}

// Each side of a cube is one cluster with one outline, and the faces keep their tags.
TEST(MeshPartition, ClustersOfACube) {
    Object3D cube = MakeSplitCube();
    ComputeVertexNormals(cube);
    cube.faces[0].tag = 70000;
    cube.faces[1].tag = 70000;
    MeshPartition partition;
    BuildMeshClusterPartition(partition, 6, cube);
    ASSERT_EQ(partition.clusters.size(), 6u);
    for (int side = 0; side < 6; side++) {
        EXPECT_EQ(partition.clusters[side].faces, (std::vector<int>{2 * side, 2 * side + 1}));
        ASSERT_EQ(partition.clusters[side].contours.size(), 1u);
        EXPECT_EQ(partition.clusters[side].contours[0].size(), 4u);
    }
    EXPECT_EQ(cube.faces[0].tag, 70000);
    EXPECT_LT(LeafAt(partition, {1, 1, 1}).clusters.size(), 6u);
}

TEST(MeshPartition, NearFacesHoldAllThatTheSphereTouches) {
    Object3D mesh = MakeGrid(20);
    std::mt19937 random(4);
    for (ObjectVertex& vertex : mesh.vertices) {
        vertex.y = static_cast<float>(random() % 5);
    }
    MeshPartition partition;
    BuildMeshFacePartition(partition, 9, mesh);
    Mat4 matrix;
    Mat4RotateEulerDegrees(matrix, 20, 50, 70);
    Mat4Translate(matrix, 100, -30, 5);
    NearFaces near;
    size_t most = 0;
    for (int i = 0; i < 500; i++) {
        const Vec3 point =
            Position(mesh.vertices[random() % mesh.vertices.size()]) + Vec3{0.5f, 0, 0};
        CollectFacesNearPoint(partition, Transformed(point, matrix), 0.6f, matrix, near);
        std::vector<int> found = near.faces;
        std::sort(found.begin(), found.end());
        ASSERT_TRUE(std::adjacent_find(found.begin(), found.end()) == found.end());
        for (int face = 0; face < FaceCount(mesh); face++) {
            for (const Vec3& corner : FaceCorners(mesh, mesh.faces[face])) {
                if (Vec3Length(corner - point) < 0.55f) {
                    ASSERT_TRUE(std::binary_search(found.begin(), found.end(), face));
                }
            }
        }
        most = std::max(most, found.size());
    }
    EXPECT_LT(most, 200u);
    CollectFacesNearPoint(MeshPartition(), {}, 1, matrix, near);
    EXPECT_TRUE(near.faces.empty());
}

// A row of squares along x, and lights over it that shine down.
TEST(MeshPartition, ClustersInPyramid) {
    std::vector<Vec3> positions;
    std::vector<std::array<int, 3>> faces;
    for (int i = 0; i < 16; i++) {
        const float x = static_cast<float>(2 * i);
        positions.insert(positions.end(), {{x, 0, 0}, {x + 1, 0, 0}, {x + 1, 0, 1}, {x, 0, 1}});
        faces.push_back({4 * i, 4 * i + 1, 4 * i + 2});
        faces.push_back({4 * i, 4 * i + 2, 4 * i + 3});
    }
    Object3D mesh = MakeMesh(positions, faces);
    ComputeVertexNormals(mesh);
    MeshPartition partition;
    BuildMeshClusterPartition(partition, 9, mesh);
    ASSERT_EQ(partition.clusters.size(), 16u);
    Mat4 matrix;
    Mat4Translate(matrix, 0, 10, 0);
    // The first cut goes through x = 15.5: a light on it sees both sides.
    for (const float light : {3.5f, 15.5f, 28.5f}) {
        const std::vector<int> found = CollectClustersInPyramid(partition,
                                                                {Vec3{light, 5, 0},
                                                                 {light, 11, -3},
                                                                 {light, 11, 3},
                                                                 {light + 3, 11, 3},
                                                                 {light + 3, 11, -3}},
                                                                matrix);
        EXPECT_LT(found.size(), 8u);
        for (int i = 0; i < 16; i++) {
            const float x = static_cast<float>(2 * i);
            if (x + 1 > light && x < light + 3) {
                EXPECT_EQ(std::count(found.begin(), found.end(), i), 1) << light;
            }
        }
    }
}

TEST(StaticMeshCollider, StandsWhereItsObjectStands) {
    Object3D cube = MakeSplitCube();
    cube.x = 5;
    StaticMeshCollider collider;
    InitMeshColliderTree(collider, cube, 0.5f, 0.25f, 3);
    EXPECT_EQ(collider.matrix[12], 5);
    EXPECT_NE(collider.partition.root, nullptr);
    EXPECT_EQ(cube.vertices[0].calcPosition.x, cube.vertices[0].x + 5);
    EXPECT_FALSE(collider.matrixGiven);
    SetColliderMatrix(collider, Mat4());
    EXPECT_TRUE(collider.matrixGiven);
}
