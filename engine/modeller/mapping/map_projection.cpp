#include "engine/modeller/mapping/map_projection.h"

#include <algorithm>
#include <cassert>
#include <vector>

#include "engine/geometry/perpendicular_feet.h"
#include "engine/mesh/corner_maps.h"
#include "engine/mesh/item_groups.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/near_copies.h"
#include "engine/mesh/ray_tests.h"

void ProjectMappingFromObject(Object3D& target, Object3D& source) {
    assert(IsSoundMesh(target) && IsSoundMesh(source));
    const Mat4 placement = PlacementIn(target, source);
    TransformObjectByMatrices(source, placement, placement);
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
                   [&](int corner) { return target.faces[corner / 3].normal; });

    std::vector<std::array<Vec3, 3>> triangles;
    for (const ObjectFace& face : source.faces) {
        triangles.push_back(FaceCalcCorners(source, face));
    }
    constexpr float reach = 500;
    const PerpendicularTree tree(triangles);
    struct Foot {
        int face = -1; // of the source
        Vec2 map;
    };
    std::vector<Foot> feet(target.vertices.size());
    ParallelFor(VertexCount(target), 256, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            if (normals[i].empty()) {
                continue;
            }
            const Vec3 place = Position(target.vertices[i]);
            const PerpendicularFoot foot = tree.FindNearest(place, reach, normals[i]);
            if (foot.triangle >= 0) {
                feet[i] = {foot.triangle, FaceMapAtPoint(source, foot.triangle, foot.place)};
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
                const Foot& foot = feet[Corner(face, corner)];
                maps[i][corner] = foot.face >= 0 ? foot.map : maps[i][corner];
            }
            // Over a seam the map under the middle goes on. Most faces show without a search there
            // that they have none.
            const std::array<Vec3, 3> corners = FaceCorners(target, face);
            const Vec3 middle = (corners[0] + corners[1] + corners[2]) * (1.0f / 3);
            const auto isTornOver = [&](int sourceFace) {
                return IsMapTorn(maps[i], FaceMapAtPoint(source, sourceFace, middle));
            };
            if (feet[face.n0].face >= 0 && !isTornOver(feet[face.n0].face)) {
                continue;
            }
            const int under = tree.FindNearest(middle, reach, {&face.normal, 1}).triangle;
            if (under >= 0 && isTornOver(under)) {
                for (int corner = 0; corner < 3; corner++) {
                    maps[i][corner] = FaceMapAtPoint(source, under, corners[corner]);
                }
            }
        }
    });
    ShareVerticesByMaps(target, maps);
    target.changed = true;
}
