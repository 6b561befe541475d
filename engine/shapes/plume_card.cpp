#include "engine/shapes/plume_card.h"

#include "engine/mesh/normals.h"
#include "engine/shapes/mesh_building.h"

std::unique_ptr<Object3D> BuildPlumeCard(float width, float height) {
    constexpr float rows[] = {0, 0.333f, 0.666f, 1};
    constexpr int verticesPerLayer = 8, segments = 3;
    auto card = std::make_unique<Object3D>();
    BeginMesh(*card, 2 * verticesPerLayer, 4 * segments);
    for (int i = 0; i < VertexCount(*card); i++) {
        const int row = i % verticesPerLayer / 2;
        const float lift = i < verticesPerLayer ? 0 : COARSE_EPSILON;
        SetMappedVertex(card->vertices[i],
                        {i % 2 == 0 ? -width : width, lift + (row > 0 ? height : 0),
                         static_cast<float>(row) * width},
                        {static_cast<float>(i % 2), rows[row]});
    }
    for (int segment = 0; segment < segments; segment++) {
        const int lower = 2 * segment, upper = verticesPerLayer + lower;
        SetQuadFaces(*card, 2 * segment, lower, lower + 1, lower + 3, lower + 2);
        SetQuadFaces(*card, 2 * (segments + segment), upper + 2, upper + 3, upper + 1, upper);
    }
    ComputeVertexNormals(*card);
    return card;
}
