#include "engine/modeller/mapping/map_projection.h"

#include <algorithm>
#include <cassert>
#include <optional>
#include <vector>

#include "engine/geometry/perpendicular_feet.h"
#include "engine/mesh/corner_maps.h"
#include "engine/mesh/item_groups.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/ray_tests.h"
#include "engine/mesh/transforms.h"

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

    std::vector<std::array<Vec3, 3>> triangles;
    for (const ObjectFace& face : source.faces) {
        triangles.push_back(FaceCalcCorners(source, face));
    }
    constexpr float reach = 500;
    const PerpendicularTree tree(triangles);
    std::vector<std::optional<Vec2>> mapOfVertex(target.vertices.size());
    ParallelFor(VertexCount(target), 256, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            if (normals[i].empty()) {
                continue;
            }
            const Vec3& place = target.vertices[i].calcPosition;
            const PerpendicularFoot foot = tree.FindNearest(place, reach, normals[i]);
            if (foot.triangle >= 0) {
                mapOfVertex[i] = FaceMapAtPoint(source, foot.triangle, foot.place);
            }
        }
    });

    CornerMaps maps = MapsOfCorners(target);
    ParallelFor(FaceCount(target), 256, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            const ObjectFace& face = target.faces[i];
            if (vertexOfCorner[3 * static_cast<size_t>(i)] < 0) {
                continue;
            }
            for (int corner = 0; corner < 3; corner++) {
                maps[i][corner] = mapOfVertex[Corner(face, corner)].value_or(maps[i][corner]);
            }
            // Over a seam the map under the middle goes on.
            const std::array<Vec3, 3> corners = FaceCalcCorners(target, face);
            const Vec3 middle = (corners[0] + corners[1] + corners[2]) * (1.0f / 3);
            const PerpendicularFoot foot = tree.FindNearest(middle, reach, {&face.calcNormal, 1});
            if (foot.triangle >= 0 &&
                IsMapTorn(maps[i], FaceMapAtPoint(source, foot.triangle, foot.place))) {
                for (int corner = 0; corner < 3; corner++) {
                    maps[i][corner] = FaceMapAtPoint(source, foot.triangle, corners[corner]);
                }
            }
        }
    });
    ShareVerticesByMaps(target, maps);
    target.changed = true;
}
