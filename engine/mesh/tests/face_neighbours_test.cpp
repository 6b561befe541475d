#include "engine/mesh/face_neighbours.h"

#include <gtest/gtest.h>

namespace {

using Slots = std::array<int, 3>;

Object3D MakeFaces(int vertexCount, const std::vector<Slots>& corners) {
    Object3D object;
    AllocateVerticesAndFaces(object, vertexCount, static_cast<int>(corners.size()));
    for (size_t i = 0; i < corners.size(); i++) {
        SetFaceIndices(object.faces[i], corners[i][0], corners[i][1], corners[i][2]);
    }
    return object;
}

} // namespace

TEST(FaceNeighbours, SharedVertices) {
    struct Case {
        std::vector<Slots> corners, neighbours;
    };
    for (const Case& c : {
             Case{{{0, 1, 2}, {2, 1, 3}}, {{-1, 1, -1}, {0, -1, -1}}},
             Case{{{0, 1, 2}, {1, 2, 3}}, {{-1, 1, -1}, {0, -1, -1}}}, // wound the same way
             Case{{{0, 1, 2}, {1, 0, 3}, {0, 1, 4}}, {{1, -1, -1}, {0, -1, -1}, {0, -1, -1}}},
         }) {
        Object3D object = MakeFaces(5, c.corners);
        BuildFaceNeighbours(object);
        for (size_t i = 0; i < c.neighbours.size(); i++) {
            EXPECT_EQ(object.faces[i].neighbour, c.neighbours[i]);
        }
    }
}
