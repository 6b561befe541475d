#include "engine/mesh/spatial_sort.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>

#include "engine/mesh/tests/mesh_fixtures.h"

TEST(SpatialSort, LeavesSmallAndFlatObjects) {
    Object3D small = MakeRandomMesh(255, 100, 50, 1);
    const Vec3 first = Position(small.vertices[0]);
    EXPECT_EQ(SortVerticesAlongLongestAxis(small), 255);
    EXPECT_EQ(Position(small.vertices[0]), first);

    // All faces have their centre at x = 1, on the longest axis.
    Object3D flat = MakeMesh(std::vector<Vec3>(300, {1, 0, 0}), {{0, 1, 2}, {3, 4, 5}});
    flat.vertices[299].x = 50;
    EXPECT_EQ(SortVerticesAlongLongestAxis(flat), 300);
    EXPECT_EQ(flat.vertices[299].x, 50);
    EXPECT_NEAR(flat.faces[1].faceRadius, 1, 1e-6f);
}

// Every face keeps its corners and every vertex its key, slices follow the axis, and vertices at
// one place stand less than the window apart.
TEST(SpatialSort, ReordersWholeObject) {
    Object3D object = MakeRandomMesh(3000, 2000, 12, 2);
    for (ObjectVertex& vertex : object.vertices) {
        vertex.y *= 5;
    }
    VertexKey& key = object.keys.emplace_back();
    for (const ObjectVertex& vertex : object.vertices) {
        key.vertices.push_back({Position(vertex), {}});
    }
    std::vector<std::array<Vec3, 3>> corners;
    for (int i = 0; i < FaceCount(object); i++) {
        object.faces[i].index = i;
        corners.push_back(FaceCorners(object, object.faces[i]));
    }

    const int window = SortVerticesAlongLongestAxis(object);
    EXPECT_LT(window, 1000);
    for (const ObjectFace& face : object.faces) {
        EXPECT_EQ(FaceCorners(object, face), corners[face.index]);
    }
    std::map<std::array<float, 3>, int> lastAt;
    for (int i = 0; i < VertexCount(object); i++) {
        const ObjectVertex& vertex = object.vertices[i];
        EXPECT_EQ(object.keys[0].vertices[i].position, Position(vertex));
        EXPECT_TRUE(i == 0 || object.vertices[i - 1].y <= vertex.y);
        const auto [last, isNew] = lastAt.try_emplace({vertex.x, vertex.y, vertex.z}, i);
        EXPECT_LT(i - last->second, window);
        last->second = i;
    }
}

TEST(SpatialSort, WindowForFaces) {
    Object3D object = MakeGrid(30);
    object.vertices.back().x += 1; // x is the longest axis
    // Each row of slices that holds anything has the corners of a column: 31 vertices with up to
    // six faces each, and no centre of a face.
    EXPECT_EQ(SortMeshAlongLongestAxis(object), 6 * 29 + 6);
}
