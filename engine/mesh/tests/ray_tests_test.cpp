#include "engine/mesh/ray_tests.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <iterator>
#include <limits>
#include <numeric>
#include <random>
#include <utility>

#include "engine/mesh/face_tree.h"
#include "engine/mesh/tests/mesh_fixtures.h"
#include "engine/mesh/transforms.h"
#include "engine/mesh/vertex_helpers.h"
#include "engine/shapes/primitives.h"
#include "engine/shapes/spheres.h"
#include "platform/jobs/jobs.h"

namespace {

// Two halves of a square in the plane y = 0.
Object3D MakeSquare() {
    Object3D square =
        MakeMesh({{0, 0, 0}, {1, 0, 0}, {0, 0, 1}, {1, 0, 1}}, {{0, 1, 2}, {1, 3, 2}});
    TransformObjectVertices(square);
    for (ObjectFace& face : square.faces) {
        face.calcNormal = {0, 1, 0};
    }
    return square;
}

} // namespace

TEST(RayTests, HitRecord) {
    Object3D square = MakeSquare();
    auto hit = RayHitsFace(square, {0.25f, 1, 0.25f}, {0.25f, -1, 0.25f}, square.faces[0]);
    ASSERT_TRUE(hit);
    ExpectNear(hit->point, {0.25f, 0, 0.25f});
    ExpectNear(hit->normal, {0, 1, 0});
    EXPECT_FLOAT_EQ(hit->distance, 1);
    EXPECT_FLOAT_EQ(hit->fraction, 0.5f);
    EXPECT_TRUE(RayHitsFace(square, {0.25f, -1, 0.25f}, {0.25f, 1, 0.25f}, square.faces[0]));

    EXPECT_FALSE(RayHitsFace(square, {0.25f, 3, 0.25f}, {0.25f, 1, 0.25f}, square.faces[0]));
    EXPECT_FALSE(
        RayHitsFace(square, {-1, 0, 0.25f}, {1, 0, 0.25f}, square.faces[0])); // in its plane
    EXPECT_FALSE(RayHitsFace(square, {0.25f, 0, 0.25f}, {0.25f, 0, 0.25f}, square.faces[0]));

    // Half a tolerance short of the plane.
    const Vec3 from = {0.25f, 1, 0.25f}, to = {0.25f, 0.5f * TINY_EPSILON, 0.25f};
    EXPECT_FALSE(RayHitsFace(square, from, to, square.faces[0]));
    EXPECT_TRUE(LineHitsFace(square, from, to, square.faces[0]));

    for (ObjectVertex& vertex : square.vertices) {
        vertex.keyPosition = Position(vertex) + Vec3{5, 0, 0};
    }
    hit = RayHitsFaceKeyPosition(square, {5.25f, 1, 0.25f}, {5.25f, -1, 0.25f}, square.faces[0],
                                 {0, 0, 1});
    ASSERT_TRUE(hit);
    ExpectNear(hit->normal, {0, 0, 1});
}

// Of a square's size only its share counts that the segment sees.
TEST(RayTests, SmallFacesAreMetAsLargeOnesAre) {
    for (const float size : {1e-5f, 1e-3f, 1.0f, 1e3f}) {
        SCOPED_TRACE(size);
        Object3D square = MakeSquare();
        ScaleVertexPositions(square, size);
        TransformObjectVertices(square);
        const Vec3 middle = Vec3{0.25f, 0, 0.25f} * size;
        const auto isMet = [&](const Vec3& way) {
            const Vec3 from = middle - way;
            const bool isMet = RayHitsFace(square, from, middle + way, square.faces[0]).has_value();
            EXPECT_EQ(FindFirstFace(BuildFaceTree(square), MakeFaceProbe(from, middle + way)).face,
                      isMet ? 0 : -1);
            return isMet;
        };
        EXPECT_TRUE(isMet({0.5f, 1, 0}));
        EXPECT_FALSE(isMet({1, 0, 0}));
    }
}

// Two triangles share the diagonal of each side, and rounding puts the middle beside both.
TEST(RayTests, NothingSlipsThroughTheMiddleOfASide) {
    std::mt19937 random(5);
    std::uniform_real_distribution<float> angle(-180, 180);
    Object3D box;
    CreateBoxMesh(box, 1, 1, 1);
    for (int i = 0; i < 300; i++) {
        box.rx = angle(random);
        box.ry = angle(random);
        box.rz = angle(random);
        TransformObjectVertices(box);
        const std::array<Vec3, 3> corners = FaceCalcCorners(box, box.faces[0]);
        const FaceProbe probe = MakeFaceProbe((corners[1] + corners[2]) * 5.0f, {});
        EXPECT_GE(FindFirstFace(box, probe).face, 0) << i;
        EXPECT_GE(FindFirstFace(BuildFaceTree(box), probe).face, 0) << i;
    }
}

TEST(RayTests, FirstFaceBeyondAPoint) {
    Object3D square = MakeSquare();
    const Vec3 above = {0.5f, 1, 0.5f}, onEdge = {0.5f, 0, 0.5f}, below = {0.5f, -1, 0.5f};
    // Both faces share the edge.
    EXPECT_EQ(RayHitsObject(square, above, below, above).value_or(RayHit()).face, 0);
    EXPECT_FALSE(RayHitsObject(square, above, below, onEdge));
    EXPECT_FALSE(RayHitsObject(square, onEdge, below, onEdge));
    EXPECT_FALSE(LineHitsObject(square, onEdge, below, onEdge));
}

// The ground often lies in a plane through the origin.
TEST(RayTests, MapAtAPoint) {
    Object3D square = MakeSquare();
    for (ObjectVertex& vertex : square.vertices) {
        vertex.u = 2 * vertex.x;
        vertex.v = 3 * vertex.z + 1;
    }
    for (const float height : {0.0f, 4.0f}) {
        square.y = height;
        TransformObjectVertices(square);
        const Vec2 map = FaceMapAtPoint(square, 1, {0.75f, height, 0.5f});
        EXPECT_FLOAT_EQ(map.x, 1.5f);
        EXPECT_FLOAT_EQ(map.y, 2.5f);
    }
}

// A tree gives the very same face and distance as a look at every face, on edges and corners too.
TEST(FaceTree, FindsWhatAllFacesGive) {
    std::mt19937 random(3);
    for (const int faceCount : {0, 1, 8, 9, 300, 5000}) {
        for (const int latticeSize : {2, 12, 200}) {
            Object3D mesh = MakeRandomMesh(faceCount / 2 + 3, faceCount, latticeSize, random());
            mesh.rx = latticeSize == 200 ? 33 : 0;
            TransformObjectVertices(mesh);
            const FaceTree tree = BuildFaceTree(mesh);
            const auto pointNear = [&] {
                const auto number = [&] {
                    return static_cast<float>(static_cast<int>(random() % (3 * latticeSize)) -
                                              latticeSize) /
                           (random() % 2 == 0 ? 1.0f : 1.7f);
                };
                return Vec3{number(), number(), number()};
            };
            int met = 0;
            for (int i = 0; i < 300; i++) {
                const Vec3 from = pointNear();
                FaceProbe probe = MakeFaceProbe(from, pointNear(), i % 3 == 0 ? TINY_EPSILON : 0);
                probe.beyond = i % 5 == 0 ? static_cast<float>(latticeSize) / 2 : 0;
                const FaceMeeting expected = FindFirstFace(mesh, probe);
                const FaceMeeting meeting = FindFirstFace(tree, probe);
                ASSERT_EQ(meeting.face, expected.face);
                ASSERT_EQ(meeting.distance, expected.distance);
                met += expected.face >= 0 ? 1 : 0;
                const std::vector<FaceMeeting> all = FindAllFaces(tree, probe);
                ASSERT_EQ(all, FindAllFaces(mesh, probe, FacePositions::Calculated));
                ASSERT_EQ(all.empty() ? -1 : all[0].face, expected.face);
            }
            EXPECT_TRUE(met > 0 || faceCount < 300);
        }
    }
}

// Each triangle reaches a little farther than its edges, and as far in both searches.
TEST(FaceTree, ReachesAsFarBeyondACorner) {
    Object3D mesh = MakeMesh({{0, 0, 0}, {0.7f, 0, 0.3f}, {1, 0, 1}}, {{0, 1, 2}});
    TransformObjectVertices(mesh);
    const FaceTree tree = BuildFaceTree(mesh);
    const Vec3 edge1 = Position(mesh.vertices[1]), edge2 = Position(mesh.vertices[2]);
    for (const float beyond : {0.5f, 1.5f, 2.5f}) {
        const Vec3 point = edge1 * (1 + beyond * triangleSlack) - edge2 * (0.7f * triangleSlack);
        const FaceProbe probe = MakeFaceProbe(point + Vec3{0, 1, 0}, point - Vec3{0, 1, 0});
        EXPECT_EQ(FindFirstFace(mesh, probe).face, beyond < 2 ? 0 : -1) << beyond;
        EXPECT_EQ(FindFirstFace(tree, probe), FindFirstFace(mesh, probe)) << beyond;
    }
}

// Enough of them for all processors to sort at a time.
TEST(FaceTree, HasEveryOneOfManyFaces) {
    Object3D mesh = MakeRandomMesh(20000, 70000, 200, 11);
    TransformObjectVertices(mesh);
    const FaceTree tree = BuildFaceTree(mesh);
    std::vector<int> faces;
    for (const FaceTree::Leaf& leaf : tree.leaves) {
        std::ranges::copy_if(leaf.face, std::back_inserter(faces),
                             [&](int face) { return face < FaceCount(mesh); });
    }
    std::ranges::sort(faces);
    std::vector<int> all(mesh.faces.size());
    std::iota(all.begin(), all.end(), 0);
    EXPECT_EQ(faces, all);
    std::mt19937 random(2);
    const auto number = [&random] { return static_cast<float>(random() % 200); };
    for (int i = 0; i < 50; i++) {
        const FaceProbe probe =
            MakeFaceProbe({number(), number(), number()}, {number(), number(), number()});
        ASSERT_EQ(FindAllFaces(tree, probe), FindAllFaces(mesh, probe, FacePositions::Calculated));
    }
}

TEST(FaceTree, LayersLeaveOutOnlyWhatLiesBesideThem) {
    const Object3D mesh = MakeRandomMesh(2000, 1000, 40, 5);
    const FaceTree tree = BuildFaceTree(mesh, FacePositions::Stored);
    const ProbeBox box = {{-30, -30, -30}, {30, 30, 30}};
    const ProbeLayer layer = {{0.6f, 0, -0.8f}, 2.05, 4.05};
    std::vector<int> expected;
    for (const int face : FindFacesInBox(tree, box)) {
        const auto [min, max] = BoxOfFace(FaceCorners(mesh, mesh.faces[face]));
        const float low = 0.6f * min[0] - 0.8f * max[2], high = 0.6f * max[0] - 0.8f * min[2];
        if (low <= 4.05f && high >= 2.05f) {
            expected.push_back(face);
        }
    }
    EXPECT_EQ(FindFacesInBox(tree, box, std::span(&layer, 1)), expected);
    EXPECT_FALSE(expected.empty());
    EXPECT_LT(expected.size(), FindFacesInBox(tree, box).size());
}

// Such as those of vertices that an operation has broken.
TEST(FaceTree, SegmentsToNowhereMeetNothing) {
    Object3D mesh;
    CreateSphereMesh(mesh, 1, 20);
    TransformObjectVertices(mesh);
    const FaceTree tree = BuildFaceTree(mesh);
    constexpr float nan = std::numeric_limits<float>::quiet_NaN(), far = 1e30f;
    for (const Vec3& end : {Vec3{nan, nan, nan}, Vec3{0, nan, 0}, Vec3{far, 0, far}, Vec3()}) {
        for (const FaceProbe& probe : {MakeFaceProbe({}, end), MakeFaceProbe(end, {})}) {
            EXPECT_EQ(FindNearestFace(tree, probe), FaceMeeting());
            EXPECT_EQ(FindFirstFace(tree, probe), FaceMeeting());
            EXPECT_FALSE(MeetsAnyFace(tree, probe));
            EXPECT_TRUE(FindAllFaces(tree, probe).empty());
        }
    }
}

// Faces at one place, each far larger than the one before, or out of any reach: none parts well.
TEST(FaceTree, StaysLowWhateverTheFaces) {
    Object3D same = MakeMesh({{0, 0, 0}, {1, 0, 0}, {0, 0, 1}}, {});
    same.faces.resize(3000);
    Object3D growing = MakeMesh({}, {});
    for (int i = 0; i < 120; i++) {
        const float size = std::ldexp(1.0f, i - 60);
        for (const Vec3& corner :
             {Vec3{size, 0, 0}, Vec3{size * 1.1f, 0, 0}, Vec3{size, 0, size}}) {
            SetPosition(growing.vertices.emplace_back(), corner);
        }
        SetFaceIndices(growing.faces.emplace_back(), 3 * i, 3 * i + 1, 3 * i + 2);
    }
    for (ObjectFace& face : same.faces) {
        SetFaceIndices(face, 0, 1, 2);
    }
    Object3D damaged = MakeGrid(10);
    damaged.vertices[3].x = std::numeric_limits<float>::quiet_NaN();
    damaged.vertices[5].y = std::numeric_limits<float>::infinity();
    damaged.vertices[9].z = -3e38f;
    for (Object3D* object : {&same, &growing, &damaged}) {
        TransformObjectVertices(*object);
        const FaceTree tree = BuildFaceTree(*object);
        const FaceProbe probe = MakeFaceProbe({1.01f, 1, 0.1f}, {1.01f, -1, 0.1f});
        EXPECT_EQ(FindFirstFace(tree, probe).face, FindFirstFace(*object, probe).face);
    }
}

// Objects keep a tree between tests, but never an old one.
TEST(RayTests, SeeEveryChange) {
    Object3D grid = MakeGrid(20);
    TransformObjectVertices(grid);
    const auto hitFace = [&] {
        int face = -1;
        for (int i = 0; i < 60; i++) {
            const Vec3 from = {3.2f, 5, 4.2f};
            face = RayHitsObject(grid, from, {3.2f, -5, 4.2f}, from).value_or(RayHit()).face;
        }
        return face;
    };
    const int face = hitFace();
    EXPECT_EQ(face, 2 * (4 * 20 + 3));
    grid.x = 1;
    TransformObjectVertices(grid);
    EXPECT_EQ(hitFace(), face - 2);
    std::swap(grid.faces[0], grid.faces[face - 2]);
    grid.changed = true;
    EXPECT_EQ(hitFace(), 0);
    grid.changed = false;
    grid.faces.pop_back();
    EXPECT_EQ(hitFace(), 0);
}

// One of them builds the tree, or drops an old one, while the others go on asking.
TEST(RayTests, ManyThreadsAskOneObject) {
    Object3D grid = MakeGrid(20);
    TransformObjectVertices(grid);
    for (int round = 0; round < 5; round++) {
        grid.changed = true;
        ParallelFor(400, 1, [&grid = std::as_const(grid)](int cell, int) {
            const Vec3 from = {cell % 20 + 0.2f, 5, cell / 20 + 0.2f}, to = from - Vec3{0, 10, 0};
            EXPECT_EQ(RayHitsObject(grid, from, to, from).value_or(RayHit()).face, 2 * cell);
            EXPECT_EQ(FindFacesOnSegment(grid, from, to).size(), 1u);
        });
    }
}
