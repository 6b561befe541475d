#include "engine/mesh/corner_maps.h"

#include <gtest/gtest.h>

#include "engine/mesh/tests/mesh_fixtures.h"

// A grid where each face has map coordinates of its own, and a key.
TEST(CornerMaps, SplitVerticesAndBack) {
    Object3D object = MakeGrid(4);
    VertexKey& key = object.keys.emplace_back();
    for (const ObjectVertex& vertex : object.vertices) {
        key.vertices.push_back({Position(vertex) * 2, {}});
    }
    for (int i = 0; i < FaceCount(object); i++) {
        object.faces[i].map = {Vec2{static_cast<float>(i), 0}, {static_cast<float>(i), 1}, {0, 0}};
    }
    const std::vector<ObjectFace> before = object.faces;
    const std::array<Vec3, 3> corners = FaceCorners(object, object.faces[9]);

    SplitVerticesByFaceMaps(object);
    EXPECT_GT(VertexCount(object), 25);
    EXPECT_LE(VertexCount(object), 3 * FaceCount(object));
    EXPECT_EQ(FaceCorners(object, object.faces[9]), corners);
    ASSERT_EQ(object.keys[0].vertices.size(), object.vertices.size());
    for (int i = 0; i < VertexCount(object); i++) {
        EXPECT_EQ(object.keys[0].vertices[i].position, Position(object.vertices[i]) * 2);
    }

    for (ObjectFace& face : object.faces) {
        face.map = {};
    }
    CopyVertexMapsToFaces(object);
    for (int i = 0; i < FaceCount(object); i++) {
        EXPECT_EQ(object.faces[i].map, before[i].map);
    }
}

TEST(CornerMaps, OneTexCoordForEachVertex) {
    // Vertex 1 is used with the coordinates 7, 9 and 9.
    std::vector<TexCoordTriangle> triangles = {
        {{0, 1, 2}, {5, 7, 6}}, {{2, 1, 0}, {6, 9, 5}}, {{1, 2, 0}, {9, 6, 5}}};
    const auto vertices = SplitVerticesByTexCoord(4, triangles);
    ASSERT_TRUE(vertices);
    const std::vector<std::pair<int, int>> expected = {{0, 5},  {1, 7}, {2, 6},
                                                       {3, -1}, {1, 9}, {1, 9}};
    ASSERT_EQ(vertices->size(), expected.size());
    for (size_t i = 0; i < expected.size(); i++) {
        EXPECT_EQ(std::pair((*vertices)[i].source, (*vertices)[i].texCoord), expected[i]);
    }
    EXPECT_EQ(triangles[0].vertices, (std::array<int, 3>{0, 1, 2}));
    EXPECT_EQ(triangles[1].vertices, (std::array<int, 3>{2, 4, 0}));
    EXPECT_EQ(triangles[2].vertices, (std::array<int, 3>{5, 2, 0}));

    for (const TexCoordTriangle& damaged : {TexCoordTriangle{{0, 1, 4}, {0, 0, 0}},
                                            {{-1, 1, 2}, {0, 0, 0}},
                                            {{0, 1, 2}, {0, -1, 0}}}) {
        std::vector<TexCoordTriangle> file = {damaged};
        EXPECT_FALSE(SplitVerticesByTexCoord(4, file));
    }
}
