#include "engine/geometry/face_partition_tree.h"

#include <gtest/gtest.h>

#include "engine/geometry/tests/solid_fixtures.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/transforms.h"
#include "engine/shapes/spheres.h"

TEST(FacePartitionTree, BoxDividesInsideFromOutside) {
    Object3D box = MakeBoxBetween({0, 0, 0}, {2, 2, 2});
    FacePartitionTree tree;
    for (const float orientation : {1.0f, -1.0f}) {
        for (ObjectFace& face : box.faces) {
            face.tag = 0;
        }
        BuildFacePartitionTree(tree, box, orientation, 1);
        EXPECT_EQ(IsPointInsidePartition(tree, {1, 1, 1}), orientation > 0);
        for (const Vec3& outside : {Vec3{3, 1, 1}, {1, -1, 1}, {1, 1, 2.5f}}) {
            EXPECT_EQ(IsPointInsidePartition(tree, outside), orientation < 0);
        }
    }
    ClearFacePartitionTree(tree);
    EXPECT_FALSE(IsPointInsidePartition(tree, {1, 1, 1}));
}

TEST(FacePartitionTree, OneFaceHasAFrontAndABack) {
    Object3D triangle;
    CreateTriangleMesh(triangle, 1);
    ComputeVertexNormals(triangle);
    FacePartitionTree tree;
    BuildFacePartitionTree(tree, triangle, 1, 1);
    ASSERT_EQ(tree.nodes.size(), 1u);
    EXPECT_EQ(tree.nodes[0].front, outsideLeaf);
    EXPECT_EQ(tree.nodes[0].back, insideLeaf);

    // What lies in the plane goes where the test says.
    const std::array<Vec3, 3> face = FaceCalcCorners(triangle, triangle.faces[0]);
    EXPECT_FALSE(IsPointInsidePartition(tree, face[0]));
    EXPECT_FALSE(IsFaceCentroidInside(tree, face, -1));
    EXPECT_TRUE(IsFaceCentroidInside(tree, face, 1));
}

TEST(FacePartitionTree, GroupedFacesShareAPlane) {
    Object3D grid;
    CreateGridMesh(grid, 4, 4, 5);
    ComputeVertexNormals(grid);
    FacePartitionTree tree;
    for (const bool grouped : {true, false}) {
        for (ObjectFace& face : grid.faces) {
            face.tag = 0;
        }
        grid.faces[7].tag = -1; // takes no part
        tree.groupFaces = grouped;
        BuildFacePartitionTree(tree, grid, 1, 1);
        EXPECT_EQ(tree.nodes.size(), grouped ? 1u : grid.faces.size() - 1);
        EXPECT_EQ(grid.faces[7].tag, -1);
        EXPECT_EQ(grid.faces.back().tag, grouped ? 1 : FaceCount(grid) - 1);
    }
}

// Each face of a convex body is a level of the tree.
TEST(FacePartitionTree, DeepTree) {
    Object3D sphere;
    CreateSphereMeshClosed(sphere, 1, 30);
    for (ObjectFace& face : sphere.faces) {
        face.tag = 0;
    }
    FacePartitionTree tree;
    BuildFacePartitionTree(tree, sphere, 1, 1);
    EXPECT_GT(tree.nodes.size(), 1000u);
    EXPECT_TRUE(IsPointInsidePartition(tree, {0.5f, 0.5f, 0.5f}));
    EXPECT_FALSE(IsPointInsidePartition(tree, {0.7f, 0.7f, 0.7f}));
}

TEST(FacePartitionTree, PrismsReachOverTheirFace) {
    Object3D triangle;
    CreateTriangleMesh(triangle, 1);
    ComputeVertexNormals(triangle);
    TransformObjectVertices(triangle);
    FacePartitionTree tree;
    BuildFacePrismTree(tree, triangle, 0);
    const auto [a, b, c] = FaceCalcCorners(triangle, triangle.faces[0]);
    const Vec3 middle = (a + b + c) * (1 / 3.0f);
    for (const float height : {-100.0f, 0.0f, 100.0f}) {
        EXPECT_TRUE(IsPointInsidePartition(tree, middle + Vec3{0, height, 0}));
    }
    for (const Vec3& side : {(a + b) * 0.5f, (b + c) * 0.5f, (c + a) * 0.5f}) {
        EXPECT_FALSE(IsPointInsidePartition(tree, middle + (side - middle) * 1.01f));
        EXPECT_TRUE(IsPointInsidePartition(tree, middle + (side - middle) * 0.99f));
    }

    BuildQuadPrismTree(tree, triangle.faces[0].calcNormal,
                       {a, (a + b) * 0.5f, (b + c) * 0.5f, (c + a) * 0.5f});
    EXPECT_EQ(tree.nodes.size(), 4u);
}

// A square seen from a light: what stands in its shadow, or between, lies inside.
TEST(FacePartitionTree, PyramidThroughPolygons) {
    Object3D square;
    CreateGridMesh(square, 2, 2, 1);
    TransformObjectVertices(square);
    // Around the square in the order of its corners.
    std::vector<int> outline = {0, 1, 2, 3};
    std::sort(outline.begin(), outline.end(), [&](int p, int q) {
        const auto angle = [&](int i) {
            return std::atan2(square.vertices[i].z, square.vertices[i].x);
        };
        return angle(p) < angle(q);
    });
    FacePartitionTree tree;
    const std::vector<std::vector<int>> polygons = {outline};
    for (const float factor : {1.0f, -1.0f}) {
        BuildEdgePlaneTree(tree, square, polygons, factor, 1, {0, -1, 0});
        EXPECT_EQ(tree.nodes.size(), 4u);
        EXPECT_NE(IsPointInsidePartition(tree, {1.5f, 1, 1.5f}),
                  IsPointInsidePartition(tree, {2.5f, 1, 1.5f}));
    }
}
