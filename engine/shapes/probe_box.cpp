#include "engine/shapes/probe_box.h"

#include "engine/mesh/corner_maps.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/normals.h"
#include "engine/shapes/mesh_building.h"

const std::array<ProbeSide, 6> probeSides = {{
    {{{-1, -1, -1}, {-1, -1, 1}, {-1, 1, 1}, {-1, 1, -1}}},
    {{{-1, -1, 1}, {1, -1, 1}, {1, 1, 1}, {-1, 1, 1}}},
    {{{1, -1, 1}, {1, -1, -1}, {1, 1, -1}, {1, 1, 1}}},
    {{{1, -1, -1}, {-1, -1, -1}, {-1, 1, -1}, {1, 1, -1}}},
    {{{1, 1, -1}, {-1, 1, -1}, {-1, 1, 1}, {1, 1, 1}}},
    {{{-1, -1, -1}, {1, -1, -1}, {1, -1, 1}, {-1, -1, 1}}},
}};

std::unique_ptr<Object3D> CreateProbeBox(float sizeX, float sizeY, float sizeZ) {
    const float near = SMALL_EPSILON, far = 1 - SMALL_EPSILON; // no pixel of the opposite edge
    const std::array<Vec2, 4> map = {{{near, near}, {far, near}, {far, far}, {near, far}}};
    auto box = std::make_unique<Object3D>();
    AllocateVerticesAndFaces(*box, 24, 12);
    box->name = "PROBE";
    for (int side = 0; side < 6; side++) {
        for (int corner = 0; corner < 4; corner++) {
            const Vec3& place = probeSides[side][corner];
            ObjectVertex& vertex = box->vertices[4 * side + corner];
            SetPosition(vertex, {place.x * sizeX / 2, place.y * sizeY / 2, place.z * sizeZ / 2});
            vertex.u = map[corner].x;
            vertex.v = map[corner].y;
        }
        SetQuadFaces(*box, 2 * side, 4 * side, 4 * side + 1, 4 * side + 2, 4 * side + 3);
    }
    CopyVertexMapsToFaces(*box);
    ComputeVertexNormals(*box);
    ClearObjectTags(*box);
    InvertFaceOrientationAndNormals(*box);
    return box;
}
