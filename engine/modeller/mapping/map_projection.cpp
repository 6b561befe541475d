#include "engine/modeller/mapping/map_projection.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <optional>
#include <vector>

#include "engine/mesh/item_groups.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/nearest_hit.h"
#include "engine/mesh/transforms.h"

namespace {

constexpr float reach = 500;

// The corners' parts in the point of the triangle that the point p lies straight before. Nothing:
// it lies beside it.
std::optional<std::array<float, 3>> PartsBefore(const std::array<Vec3, 3>& corners, const Vec3& p) {
    const Vec3 along = corners[1] - corners[0], across = corners[2] - corners[0];
    const Vec3 normal = Cross(along, across), way = p - corners[0];
    const float square = Vec3LengthSquared(normal);
    if (!(square > 0)) {
        return std::nullopt;
    }
    const float b = Vec3Dot(Cross(way, across), normal) / square;
    const float c = Vec3Dot(Cross(along, way), normal) / square;
    constexpr float slack = 1e-4f;
    if (!(b >= -slack && c >= -slack && b + c <= 1 + slack)) {
        return std::nullopt;
    }
    return std::array<float, 3>{1 - b - c, b, c};
}

struct FoundMap {
    float distance = reach;
    std::optional<Vec2> map;
};

// Of the source's faces that the vertex' own ones don't stand across.
FoundMap FindMap(const Object3D& source, const Vec3& p, std::span<const Vec3> normals,
                 float radius) {
    FoundMap found;
    found.distance = radius;
    const Vec3 way = {radius, radius, radius};
    for (const int i : FindFacesInBox(source, p - way, p + way, FacePositions::Calculated)) {
        const ObjectFace& face = source.faces[i];
        const std::array<Vec3, 3> corners = FaceCalcCorners(source, face);
        const auto faces = [&](const Vec3& normal) {
            return std::fabs(Vec3Dot(normal, face.calcNormal)) > 0.05f;
        };
        const auto parts = PartsBefore(corners, p);
        if (!parts || !std::ranges::any_of(normals, faces)) {
            continue;
        }
        const float distance = std::fabs(Vec3Dot(p - corners[0], face.calcNormal));
        if (distance < found.distance || (!found.map && distance <= found.distance)) {
            found.distance = distance;
            Vec2 map;
            for (int corner = 0; corner < 3; corner++) {
                const ObjectVertex& vertex = source.vertices[Corner(face, corner)];
                map += Vec2{vertex.u, vertex.v} * (*parts)[corner];
            }
            found.map = map;
        }
    }
    return found;
}

} // namespace

void ProjectMappingFromObject(Object3D& target, Object3D& source) {
    assert(IsSoundMesh(target) && IsSoundMesh(source));
    TransformObjectVertices(target);
    TransformObjectVertices(source);
    const bool anyMarked =
        std::ranges::any_of(target.faces, [](const ObjectFace& face) { return face.mark != 0; });
    std::vector<int> vertexOfCorner;
    for (const ObjectFace& face : target.faces) {
        const bool counts = !anyMarked || face.mark != 0;
        for (int corner = 0; corner < 3; corner++) {
            vertexOfCorner.push_back(counts ? Corner(face, corner) : -1);
        }
    }
    const GroupedItems<Vec3> normals =
        GroupItems(vertexOfCorner, VertexCount(target),
                   [&](int corner) { return target.faces[corner / 3].calcNormal; });

    ParallelFor(VertexCount(target), 256, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            if (normals[i].empty()) {
                continue;
            }
            // What isn't found near the vertex is looked for farther away.
            ObjectVertex& vertex = target.vertices[i];
            for (float radius = 0.1f; radius < 2 * reach; radius *= 4) {
                const FoundMap found =
                    FindMap(source, vertex.calcPosition, normals[i], std::min(radius, reach));
                if (found.map) {
                    vertex.u = found.map->x;
                    vertex.v = found.map->y;
                    break;
                }
            }
        }
    });
    target.changed = true;
}
