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
