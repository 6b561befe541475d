#include "engine/mesh/vertex_places.h"

#include <gtest/gtest.h>

#include <limits>

#include "engine/mesh/object3d.h"

// What rounding leaves apart grows with the object, and so do its details.
TEST(VertexPlaces, FollowTheSizeOfTheObject) {
    for (const float size : {0.01f, 1.0f, 300.0f, 20000.0f}) {
        Object3D mesh;
        AllocateVerticesAndFaces(mesh, 5, 0);
        SetPosition(mesh.vertices[1], {size, 0, 0});
        SetPosition(mesh.vertices[2], {size * 1.0000001f, 0, 0});
        SetPosition(mesh.vertices[3], {size * 0.9999f, 0, 0});
        EXPECT_EQ(FindVertexPlaces(mesh), (std::vector<int>{0, 1, 1, 3, 0})) << size;
    }
}

TEST(VertexPlaces, StayApartBesideOneAtInfinity) {
    Object3D mesh;
    AllocateVerticesAndFaces(mesh, 3, 0);
    SetPosition(mesh.vertices[1], {1, 0, 0});
    SetPosition(mesh.vertices[2], {std::numeric_limits<float>::infinity(), 0, 0});
    EXPECT_EQ(FindVertexPlaces(mesh), (std::vector<int>{0, 1, 2}));
}
