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
