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
