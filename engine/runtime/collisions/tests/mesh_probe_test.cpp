#include "engine/runtime/collisions/mesh_probe.h"

#include <gtest/gtest.h>

#include "engine/mesh/transforms.h"
#include "engine/runtime/collisions/quarter_grid.h"
#include "engine/shapes/primitives.h"

namespace {

// A field of 2 x 2 squares for each of many heights: enough faces for a tree.
Object3D MakeFloors(int count) {
    Object3D floors;
    CreateGridMesh(floors, 10, 10, 2);
    const Object3D one = std::move(*DuplicateObject3D(floors));
    AllocateVerticesAndFaces(floors, count * VertexCount(one), count * FaceCount(one));
    for (int i = 0; i < VertexCount(floors); i++) {
        floors.vertices[i] = one.vertices[i % VertexCount(one)];
        floors.vertices[i].y = static_cast<float>(i / VertexCount(one));
    }
    for (int i = 0; i < FaceCount(floors); i++) {
        const int floor = i / FaceCount(one) * VertexCount(one);
        const ObjectFace& face = one.faces[i % FaceCount(one)];
        floors.faces[i] = face;
        SetFaceIndices(floors.faces[i], face.n0 + floor, face.n1 + floor, face.n2 + floor);
    }
    return floors;
}

// The same floors in the same order, by the mesh where it stands, by a tree and by bent copies.
TEST(MeshProbe, EveryKindOfMeshGivesTheSameHits) {
    constexpr int count = 20;
    Object3D floors = MakeFloors(count);
    floors.x = 3;
    floors.ry = 30;
    TransformObjectVertices(floors);
    const Mat4 placement = StandingPlacement(floors);
    std::vector<Vec3> positions;
    for (const ObjectVertex& vertex : floors.vertices) {
        positions.push_back(vertex.calcPosition);
    }
    const ProbedMesh bent = {&floors, {}, positions, {}};
    const ProbedMesh calculated = {&floors, {}, {}, {}}, placed = {&floors, placement, {}, {}};
    for (int round = 0; round < 100; round++) { // trees are built on the way
        for (const ProbedMesh* mesh : {&calculated, &placed, &bent}) {
            const std::vector<RayHit> hits = FindProbeHits(*mesh, {4, -1, 1}, {4, 9.5f, 1});
            ASSERT_EQ(hits.size(), 10u);
            for (int i = 0; i < 10; i++) {
                EXPECT_NEAR(hits[i].point.y, i, 1e-4f);
                EXPECT_NEAR(std::abs(hits[i].normal.y), 1, 1e-5f);
            }
            const std::vector<RayHit> touched = FindBallHits(*mesh, {4, 5.5f, 1}, 2, {2, 2});
            ASSERT_EQ(touched.size(), 4u);
            EXPECT_NEAR(touched[0].point.y, 4, 1e-4f);
        }
    }
}

TEST(MeshProbe, FaceRules) {
    Object3D box;
    CreateBoxMesh(box, 2, 2, 2);
    box.faces[3].nt = 7;
    const ProbedMesh mesh = {&box, Mat4(), {}, {}};
    const auto count = [&](const FaceRules& rules) {
        return FindProbeHits(mesh, {0.1f, -5, 0.3f}, {0.1f, 5, 0.3f}, rules).size();
    };
    EXPECT_EQ(count({}), 2u);
    EXPECT_EQ(count({.direction = {0, 1, 0}, .facing = 1}), 1u);
    EXPECT_EQ(count({.direction = {0, 1, 0}, .facing = -1}), 1u);
    EXPECT_EQ(count({.steepOnly = true}), 0u);
    EXPECT_EQ(count({.nearPoint = Vec3{0, -3, 0}, .margin = 0.8f}), 1u);
    EXPECT_EQ(count({.nearPoint = Vec3{0, -3, 0}, .heightCounts = false}), 2u);
    IgnoredTextures ignored;
    ignored.set(0);
    EXPECT_EQ(count({.ignoredTextures = &ignored}), 1u); // that with texture 7
}

TEST(MeshProbe, FlattenedMeshes) {
    Object3D box;
    CreateBoxMesh(box, 2, 2, 2);
    Mat4 flat;
    Mat4Scale(flat, 1, 0, 1);
    EXPECT_EQ(FindProbeHits({&box, flat, {}, {}}, {0.1f, -5, 0.3f}, {0.1f, 5, 0.3f}).size(), 2u);
}

// Their other faces can be touched.
TEST(MeshProbe, MeshesWithBrokenVertices) {
    for (const float broken : {0.0f, NAN, INFINITY}) {
        SCOPED_TRACE(broken);
        Object3D box;
        CreateBoxMesh(box, 2, 2, 2);
        box.vertices[0].x += broken;
        const ProbedMesh mesh = {&box, Mat4(), {}, {}};
        EXPECT_GE(FindProbeHits(mesh, {0.1f, -5, 0.3f}, {0.1f, 5, 0.3f}).size(), 1u);
        EXPECT_GE(FindBallHits(mesh, {0.1f, 0.2f, 0.3f}, 1.5f, {2, 2}).size(), 5u);
        EXPECT_EQ(FindBallHits(mesh, {0.1f, 2.2f, 0.3f}, 1.5f, {2, 2}).size(), 1u);
        EXPECT_EQ(FindBallHits(mesh, {0.1f, 2.2f, 0.3f}, 1.1f, {2, 2}).size(), 0u);
    }
}

TEST(MeshProbe, BoxAndSegment) {
    const Vec3 min, max = {1, 1, 1};
    EXPECT_TRUE(SegmentHitsBox(min, max, {0.5f, 0.5f, 0.5f}, {9, 9, 9}));
    EXPECT_TRUE(SegmentHitsBox(min, max, {0.5f, -1, 0.5f}, {0.5f, 2, 0.5f}));
    EXPECT_FALSE(SegmentHitsBox(min, max, {0.5f, 2, 0.5f}, {0.5f, 3, 0.5f}));
    EXPECT_FALSE(SegmentHitsBox(min, max, {-1, 0.5f, 1.5f}, {0.9f, 0.5f, -0.5f}));
}

TEST(QuarterGrid, Heights) {
    QuarterGrid grid;
    for (auto& row : grid.quarterHeights) {
        row = {0, 1, 2, 3};
    }
    const Vec3 size = {10, 0, 10};
    EXPECT_NEAR(QuarterHeight(grid, {5, 0, 2}, {}, size), 1.5015f, 1e-4f);
    EXPECT_NEAR(QuarterHeight(grid, {50, 0, 2}, {}, size), 3, 1e-4f);
    EXPECT_NEAR(QuarterHeight(grid, {-50, 0, 2}, {}, size), 0, 1e-4f);
    EXPECT_EQ(QuarterHeight(grid, {}, {}, {}), 0);
    EXPECT_NE(QuarterHeight(grid, {4, 0, 2}, {}, size, 0.1f),
              QuarterHeight(grid, {4, 0, 2}, {}, size));
}

} // namespace
