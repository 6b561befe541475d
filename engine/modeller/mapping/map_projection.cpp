#include "engine/modeller/mapping/map_projection.h"

#include <algorithm>
#include <cassert>
#include <vector>

#include "engine/geometry/perpendicular_feet.h"
#include "engine/mesh/item_groups.h"
#include "engine/mesh/mesh_claims.h"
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
    const PerpendicularTree tree(triangles);
    ParallelFor(VertexCount(target), 256, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            if (normals[i].empty()) {
                continue;
            }
            constexpr float reach = 500;
            ObjectVertex& vertex = target.vertices[i];
            const PerpendicularFoot foot = tree.FindNearest(vertex.calcPosition, reach, normals[i]);
            Vec2 map;
            for (int corner = 0; corner < 3 && foot.triangle >= 0; corner++) {
                const int from = Corner(source.faces[foot.triangle], corner);
                map += Vec2{source.vertices[from].u, source.vertices[from].v} * foot.parts[corner];
            }
            if (foot.triangle >= 0) {
                vertex.u = map.x;
                vertex.v = map.y;
            }
        }
    });
    target.changed = true;
}
