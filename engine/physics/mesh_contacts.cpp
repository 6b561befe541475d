#include "engine/physics/mesh_contacts.h"

#include <algorithm>
#include <array>

#include "engine/mesh/object3d.h"
#include "engine/mesh/packed_mesh.h"

namespace {

PositionBox CommonBox(const WorldMesh& a, const WorldMesh& b) {
    return {{std::max(a.boxMin.x, b.boxMin.x), std::max(a.boxMin.y, b.boxMin.y),
             std::max(a.boxMin.z, b.boxMin.z)},
            {std::min(a.boxMax.x, b.boxMax.x), std::min(a.boxMax.y, b.boxMax.y),
             std::min(a.boxMax.z, b.boxMax.z)}};
}

// Calls hit(normal, point) where edges of the first body go through faces of the second.
template <typename Hit>
bool FindCrossings(const Prop& edgesOf, const Prop& facesOf, const PositionBox& region,
                   std::vector<int>& nearFaces, const Hit& hit) {
    nearFaces.clear();
    const std::vector<WorldFace>& faces = facesOf.worldMesh.faces;
    for (int i = 0; i < static_cast<int>(faces.size()); i++) {
        if (BoxesOverlap(faces[i].boxMin, faces[i].boxMax, region.min, region.max)) {
            nearFaces.push_back(i);
        }
    }
    bool found = false;
    const std::vector<Vec3>& vertices = edgesOf.worldMesh.vertices;
    for (const ObjectEdge& edge : edgesOf.reducedMesh->edgeList) {
        const Vec3 &from = vertices[edge.a], &to = vertices[edge.b];
        const PositionBox box = FindPositionBox(std::array{from, to});
        if (!BoxesOverlap(box.min, box.max, region.min, region.max)) {
            continue;
        }
        for (const int number : nearFaces) {
            const WorldFace& face = faces[number];
            if (!BoxesOverlap(box.min, box.max, face.boxMin, face.boxMax)) {
                continue;
            }
            const float start = FaceDistance(face, from), end = FaceDistance(face, to);
            if (!(start * end < 0)) {
                continue;
            }
            const Vec3 point = from + (to - from) * (start / (start - end));
            if (FaceHolds(face, point, 0)) {
                hit(face.normal, point);
                found = true;
            }
        }
    }
    return found;
}

} // namespace

bool CollideExactMeshes(const PhysicsWorld& world, int a, int b, CollisionMode mode,
                        CollisionWorker& worker) {
    const Prop &propA = *world.props[a], &propB = *world.props[b];
    if (!propA.reducedMesh || !propB.reducedMesh) {
        return false;
    }
    const PositionBox region = CommonBox(propA.worldMesh, propB.worldMesh);
    if (region.min.x > region.max.x || region.min.y > region.max.y || region.min.z > region.max.z) {
        return false;
    }
    const auto append = [&](const Vec3& normal, const Vec3& point) {
        if (mode == CollisionMode::Contacts) {
            worker.contactPoints.push_back({0, normal, point, ContactKind::Prop, b});
        }
    };
    const bool throughB = FindCrossings(propA, propB, region, worker.nearFaces, append);
    const bool throughA =
        FindCrossings(propB, propA, region, worker.nearFaces,
                      [&](const Vec3& normal, const Vec3& point) { append(-normal, point); });
    return throughB || throughA;
}
