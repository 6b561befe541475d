#include "engine/mesh/mesh_merger.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>

#include "engine/mesh/normals.h"
#include "engine/mesh/plane_index.h"
#include "engine/mesh/tests/mesh_fixtures.h"

namespace {

Object3D MakeObject(const std::vector<Vec3>& positions,
                    const std::vector<std::array<int, 3>>& faces) {
    Object3D object = MakeMesh(positions, faces);
    ComputeVertexNormals(object);
    return object;
}

// Eight shared corners; the two faces of a side follow each other, except that those of the first
// and the last side are torn apart.
Object3D MakeCube() {
    return MakeObject(
        {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}, {0, 0, 1}, {1, 0, 1}, {1, 1, 1}, {0, 1, 1}},
        {{0, 1, 2},
         {4, 6, 5},
         {4, 7, 6},
         {0, 5, 1},
         {0, 4, 5},
         {1, 6, 2},
         {1, 5, 6},
         {2, 7, 3},
         {2, 6, 7},
         {3, 4, 0},
         {0, 2, 3},
         {3, 7, 4}});
}

Object3D MakeTriangle() {
    return MakeObject({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {{0, 1, 2}});
}

std::array<int, 3> Corners(const ObjectFace& face) {
    return {face.n0, face.n1, face.n2};
}

} // namespace

TEST(MeshMerger, GrowsAndRenumbers) {
    Object3D triangle = MakeTriangle();
    triangle.faces[0].nt = 7;
    triangle.vertices[2].bones[1] = 5;
    MeshMerger merger;
    MeshMergerInit(merger, 4, 1);
    MeshMergerAddObject(merger, triangle);
    MeshMergerAddObject(merger, triangle);
    const auto object = MeshMergerToObject(merger);
    ASSERT_EQ(VertexCount(*object), 6);
    ASSERT_EQ(FaceCount(*object), 2);
    EXPECT_EQ(Corners(object->faces[1]), (std::array{3, 4, 5}));
    EXPECT_EQ(object->faces[1].nt, 7);
    EXPECT_EQ(object->vertices[5].bones[1], 5);
    ClearMeshMerger(merger);
    EXPECT_EQ(FaceCount(*MeshMergerToObject(merger)), 0);
}

TEST(MeshMerger, TransformedNormalsIgnoreTheTranslation) {
    Mat4 matrix;
    Mat4RotateEulerDegrees(matrix, 90, 0, 0);
    Mat4Translate(matrix, 10, 20, 30);
    MeshMerger merger;
    const Object3D triangle = MakeTriangle();
    EXPECT_EQ(MeshMergerAddObjectTransformed(merger, triangle, matrix), 1);
    const auto moved = MeshMergerToObject(merger);
    EXPECT_EQ(moved->vertices[0].x, 10);
    const auto [p0, p1, p2] = FaceCorners(*moved, moved->faces[0]);
    EXPECT_NEAR(Vec3Dot(moved->faces[0].normal, Cross(p2 - p0, p1 - p0)), 1, 1e-5);
}

TEST(MeshMerger, PlanesShareNoVertices) {
    MeshMerger merger;
    MeshMergerAddObjectByPlanes(merger, MakeCube());
    ASSERT_EQ(merger.vertices.size(), 24u);
    ASSERT_EQ(merger.faces.size(), 12u);
    for (int plane = 0; plane < 6; plane++) {
        const ObjectFace& first = merger.faces[2 * plane];
        const ObjectFace& second = merger.faces[2 * plane + 1];
        EXPECT_EQ(first.normal, second.normal) << plane;
        for (const int vertex : {first.n0, first.n1, first.n2, second.n0, second.n1, second.n2}) {
            EXPECT_EQ(vertex / 4, plane);
        }
    }
    EXPECT_EQ(merger.faces[0].normal, MakeCube().faces[0].normal);
}

// Marks the face, and every face with the mark 0 that lies in its plane, connected or not.
void MarkFacesInPlane(Object3D& object, int face, int mark) {
    const Vec3 normal = object.faces[face].normal;
    const float offset = PlaneOffset(object, object.faces[face]);
    for (ObjectFace& other : object.faces) {
        if (other.mark == 0 &&
            SamePlane(normal, offset, other.normal, PlaneOffset(object, other), TINY_EPSILON)) {
            other.mark = static_cast<int16_t>(mark);
        }
    }
    object.faces[face].mark = static_cast<int16_t>(mark);
}

// The quick grouping must find what the plain search finds, faces without area included.
TEST(MeshMerger, PlaneGroupsMatchPlainMarking) {
    std::vector<Vec3> positions;
    std::vector<std::array<int, 3>> faces;
    for (int i = 0; i < 400; i++) {
        const float angle = 0.0021f * static_cast<float>(i * 37 % 400);
        const Vec3 across = {std::cos(angle), std::sin(angle), 0};
        const int first = static_cast<int>(positions.size());
        const Vec3 start = {0, 0, static_cast<float>(i)};
        positions.insert(positions.end(), {start, start + across, start + Vec3{0, 0, 1}});
        faces.push_back({first, first + 1, i % 50 == 0 ? first : first + 2});
    }
    Object3D object = MakeObject(positions, faces);
    MeshMerger merger;
    MeshMergerAddObjectByPlanes(merger, object);
    int mark = 0;
    std::vector<float> expected;
    for (int seed = 0; seed < FaceCount(object); seed++) {
        if (object.faces[seed].mark != 0) {
            continue;
        }
        MarkFacesInPlane(object, seed, ++mark);
        for (const ObjectFace& face : object.faces) {
            if (face.mark == mark) {
                expected.push_back(object.vertices[face.n0].z);
            }
        }
    }
    std::vector<float> grouped;
    for (const ObjectFace& face : merger.faces) {
        grouped.push_back(merger.vertices[face.n0].z);
    }
    EXPECT_GT(mark, 50);
    EXPECT_LT(mark, 250);
    EXPECT_EQ(grouped, expected);
}

TEST(MeshMerger, PerFaceMapsMoveByWholeUnits) {
    Object3D triangle = MakeTriangle();
    const std::array<Vec2, 3> maps = {Vec2{2.5f, 4}, Vec2{4, -0.25f}, Vec2{3, 1}};
    for (int i = 0; i < 3; i++) {
        triangle.vertices[i].u = maps[i].x;
        triangle.vertices[i].v = maps[i].y;
    }
    triangle.faces.push_back(triangle.faces[0]);
    MeshMerger merger;
    MeshMergerAddObjectPerFace(merger, triangle);
    ASSERT_EQ(merger.vertices.size(), 6u);
    EXPECT_EQ(Corners(merger.faces[1]), (std::array{3, 4, 5}));
    EXPECT_EQ(merger.vertices[3].u, -0.5f);
    EXPECT_EQ(merger.vertices[4].v, -1.25f);
}

TEST(MeshMerger, NeighboursShareAnEdgeTheOppositeWay) {
    MeshMerger merger;
    merger.vertices.resize(5);
    const auto add = [&merger](int a, int b, int c) {
        SetFaceIndices(merger.faces.emplace_back(), a, b, c);
    };
    add(0, 1, 2);
    add(2, 1, 3);
    add(4, 1, 2);
    MeshMergerBuildNeighbours(merger);
    EXPECT_THAT(merger.faces[0].neighbour, testing::ElementsAre(-1, 1, -1));
    EXPECT_THAT(merger.faces[1].neighbour, testing::ElementsAre(2, -1, -1));
    EXPECT_THAT(merger.faces[2].neighbour, testing::ElementsAre(-1, 1, -1));
}

TEST(MeshMerger, FloodStopsAtTheEdgeOfThePlane) {
    MeshMerger merger;
    MeshMergerAddObject(merger, MakeCube());
    MeshMergerBuildNeighbours(merger);
    MeshMergerFloodTagCoplanar(merger, 0, 0, 5);
    for (int face = 0; face < 12; face++) {
        EXPECT_EQ(merger.faces[face].tag, face == 0 || face == 10 ? 5 : 0) << face;
    }
}
