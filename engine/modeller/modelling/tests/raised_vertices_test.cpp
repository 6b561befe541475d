#include "engine/modeller/modelling/raised_vertices.h"

#include "engine/mesh/measures.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object_merge.h"
#include "engine/mesh/tests/mesh_fixtures.h"
#include "engine/shapes/primitives.h"

// Its sides share no vertices.
TEST(RaisedVertices, BoxesGrowAndStayClosed) {
    Object3D box;
    CreateBoxMesh(box, 2, 4, 6);
    const std::vector<std::optional<float>> heights(box.vertices.size(), 0.5f);
    MoveAlongNormals(box, heights);
    const auto [low, high] = VertexBounds(box);
    ExpectNear(high - low, {3, 5, 7}, 1e-5f);
    EXPECT_TRUE(IsClosed(box));
}

// Corners then have more normals of one side than of another.
TEST(RaisedVertices, TrianglesOfTheirOwnRiseEvenly) {
    Object3D box, triangles;
    CreateBoxMesh(box, 2, 4, 6);
    AllocateVerticesAndFaces(triangles, 3 * FaceCount(box), FaceCount(box));
    for (int i = 0; i < FaceCount(box); i++) {
        ObjectFace& face = triangles.faces[i];
        face.n0 = 3 * i;
        face.n1 = 3 * i + 1;
        face.n2 = 3 * i + 2;
        triangles.vertices[face.n0] = box.vertices[box.faces[i].n0];
        triangles.vertices[face.n1] = box.vertices[box.faces[i].n1];
        triangles.vertices[face.n2] = box.vertices[box.faces[i].n2];
    }
    const std::vector<std::optional<float>> heights(triangles.vertices.size(), 0.5f);
    MoveAlongNormals(triangles, heights);
    for (const ObjectVertex& vertex : triangles.vertices) {
        ExpectNear({std::abs(vertex.x), std::abs(vertex.y), std::abs(vertex.z)}, {1.5f, 2.5f, 3.5f},
                   0.01f);
    }
}

TEST(RaisedVertices, SidesOfCardsPart) {
    Object3D card = MakeGrid(1);
    ComputeVertexNormals(card);
    const auto back = DuplicateObjectFlipped(card);
    MergeObjectInto(card, back.get());
    std::vector<std::optional<float>> heights(card.vertices.size(), 0.5f);
    heights.back() = std::nullopt;
    MoveAlongNormals(card, heights);
    const auto [low, high] = VertexBounds(card);
    EXPECT_FLOAT_EQ(high.y - low.y, 1);
}
