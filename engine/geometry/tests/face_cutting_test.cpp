#include "engine/geometry/face_cutting.h"

#include <gtest/gtest.h>

#include "engine/geometry/tests/solid_fixtures.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/transforms.h"

namespace {

// A set of one triangle over the plane y = 0.
FacePartitionTree MakeSet(const std::array<Vec3, 3>& corners) {
    FacePartitionTree tree;
    for (int i = 0; i < 3; i++) {
        tree.cutVertices.push_back({.position = corners[i],
                                    .calcPosition = corners[i],
                                    .map = {corners[i].x, corners[i].z},
                                    .source = i});
    }
    tree.cutFaces.push_back({.vertices = {0, 1, 2}});
    return tree;
}

double AreaOf(const FacePartitionTree& tree, const CutFace& face) {
    const auto [a, b, c] = CutFaceCorners(tree, face);
    return Vec3Length(Cross(b - a, c - a)) / 2;
}

const PartitionNode planeAtZero = {.normal = {1, 0, 0}}; // outside where x > 0

} // namespace

TEST(FaceCutting, TreeCutsAndTells) {
    FacePartitionTree tree = MakeSet({Vec3{-1, 0, 0}, {3, 0, 0}, {0, 0, 1}});
    tree.nodes = {planeAtZero};
    tree.nodes[0].distance = -1;
    CutFacesByTree(tree, 1);
    ASSERT_EQ(tree.cutFaces.size(), 3u);
    double inside = 0, outside = 0;
    for (const CutFace& face : tree.cutFaces) {
        EXPECT_TRUE(face.isSplit);
        EXPECT_EQ(IsCutFaceInside(tree, face), face.tag == cutFaceInside);
        (face.tag == cutFaceInside ? inside : outside) += AreaOf(tree, face);
    }
    EXPECT_NEAR(inside, 2 - 2.0 / 3, 1e-5);
    EXPECT_NEAR(outside, 2.0 / 3, 1e-5);

    // Half way along one edge and a third along the other, whose nearer end counts.
    ASSERT_EQ(tree.cutVertices.size(), 5u);
    for (size_t i = 3; i < 5; i++) {
        const CutVertex& vertex = tree.cutVertices[i];
        EXPECT_NEAR(vertex.position.x, 1, 1e-6);
        EXPECT_NEAR(vertex.map.x, 1, 1e-6);
        if (vertex.position.z > 0.1f) {
            EXPECT_EQ(vertex.source, 2);
        }
    }
}

TEST(FaceCutting, WholeFaces) {
    struct Case {
        std::array<Vec3, 3> corners;
        int tag;
    };
    for (const Case& c : {Case{{Vec3{1, 0, 0}, {2, 0, 0}, {1, 0, 1}}, cutFaceOutside},
                          Case{{Vec3{-1, 0, 0}, {-2, 0, 0}, {-1, 0, 1}}, cutFaceInside},
                          // The cut would run through a corner only.
                          Case{{Vec3{2e-5f, 0, 0}, {-9, 0, 0}, {-9, 0, 9}}, cutFaceInside}}) {
        FacePartitionTree tree = MakeSet(c.corners);
        tree.nodes = {planeAtZero};
        CutFacesByTree(tree, 1);
        ASSERT_EQ(tree.cutFaces.size(), 1u);
        EXPECT_EQ(tree.cutFaces[0].tag, c.tag);
        EXPECT_FALSE(tree.cutFaces[0].isSplit);
    }
    FacePartitionTree none = MakeSet({Vec3{1, 0, 0}, {2, 0, 0}, {1, 0, 1}});
    CutFacesByTree(none, 1);
    EXPECT_EQ(none.cutFaces[0].tag, 0);
    EXPECT_FALSE(IsCutFaceInside(none, none.cutFaces[0]));
}

// Faces that share an edge still share it after the cuts.
TEST(FaceCutting, SlicesByPrismOfAFace) {
    Object3D box = MakeBoxBetween({-2, -2, -2}, {2, 2, 2});
    Object3D triangle;
    CreateTriangleMesh(triangle, 1);
    ComputeVertexNormals(triangle);
    TransformObjectVertices(triangle);
    TransformObjectVertices(box);
    FacePartitionTree tree;
    BuildFacePrismTree(tree, triangle, 0);
    tree.nodes.push_back(tree.nodes[0]); // the same plane again, turned round
    tree.nodes[3].normal = -tree.nodes[0].normal;
    tree.nodes[3].distance = -tree.nodes[0].distance;
    tree.nodes[0].front = 3;
    tree.nodes[3].back = outsideLeaf;
    CollectPartitionPlanes(tree);
    EXPECT_EQ(tree.planes.size(), 3u);

    LoadCutFaces(tree, box, [](const ObjectFace&) { return true; });
    EXPECT_TRUE(SliceFacesByPlanes(tree, 0, 0));
    double inside = 0, all = 0;
    for (const CutFace& face : tree.cutFaces) {
        all += AreaOf(tree, face);
        inside += IsCutFaceInside(tree, face) ? AreaOf(tree, face) : 0;
        for (const Vec4& plane : tree.planes) {
            int inFront = 0, behind = 0;
            for (const Vec3& corner : CutFaceCorners(tree, face)) {
                inFront += PlaneDistance(plane, corner) > 1e-5f;
                behind += PlaneDistance(plane, corner) < -1e-5f;
            }
            EXPECT_TRUE(inFront == 0 || behind == 0);
        }
    }
    EXPECT_NEAR(all, 96, 1e-3);
    EXPECT_NEAR(inside, 2 * MeasureSolid(triangle).area, 1e-4);
}
