#include "engine/shapes/tree_segments.h"

#include <algorithm>
#include <span>

#include "engine/shapes/mesh_building.h"

namespace {

struct TubeRing {
    float radius, z;
    float v; // of the map
};

// The last column of each ring repeats the first one, its map too.
void BuildTube(Object3D& object, std::span<const TubeRing> rings, int n) {
    const int bands = static_cast<int>(rings.size()) - 1;
    BeginMesh(object, (bands + 1) * (n + 1), 2 * bands * n);
    const std::vector<Vec2> circle = MakeCircle(n);
    const float step = 1 / static_cast<float>(n);
    for (int i = 0; i < VertexCount(object); i++) {
        const TubeRing& ring = rings[i / (n + 1)];
        const int column = i % (n + 1) % n;
        const Vec2 offset = circle[column] * ring.radius;
        SetMappedVertex(object.vertices[i], {offset.x, offset.y, ring.z},
                        {static_cast<float>(column) * step, ring.v});
    }
    for (int i = 0; i < bands * n; i++) {
        const int corner = i / n * (n + 1) + i % n;
        SetQuadFaces(object, 2 * i, corner, corner + 1, corner + n + 2, corner + n + 1);
    }
}

} // namespace

void CreateTaperedTubeMesh(Object3D& object, float length, float topRadius, float bottomRadius,
                           int n) {
    const TubeRing rings[] = {{topRadius, length / 2, 0}, {bottomRadius, -length / 2, 1}};
    BuildTube(object, rings, std::clamp(n, 1, maximumSegments));
}

void CreateTrunkMesh(Object3D& object, float length, float topRadius, float bottomRadius, int n,
                     RandomGenerator& random) {
    n = std::clamp(n, 1, maximumSegments);
    const float top = length / 2;
    const TubeRing rings[] = {
        {topRadius, top, 0},
        {0.7f * topRadius + 0.3f * bottomRadius, top - 0.6f * length, 0.6f},
        {(topRadius + bottomRadius) / 2, top - 0.8f * length, 0.8f},
        {bottomRadius, -top, 1},
    };
    BuildTube(object, rings, n);

    const std::span<ObjectVertex> roots = std::span(object.vertices).last(n + 1);
    for (ObjectVertex& vertex : roots.first(n)) {
        const float flare =
            n == 3 ? 1 + static_cast<float>(NextRandom(random) % 15) * 0.033333335f : 1.5f;
        vertex.x *= flare;
        vertex.y *= flare;
    }
    roots.back() = roots.front();
}
