#include "engine/physics/mesh_contacts.h"

#include <algorithm>

namespace {

struct Box {
    Vec3 min, max;
};

bool Overlap(const Box& a, const Box& b) {
    return a.min.x <= b.max.x && b.min.x <= a.max.x && a.min.y <= b.max.y && b.min.y <= a.max.y &&
           a.min.z <= b.max.z && b.min.z <= a.max.z;
}

Box BoxOf(const Vec3& a, const Vec3& b) {
    return {{std::min(a.x, b.x), std::min(a.y, b.y), std::min(a.z, b.z)},
            {std::max(a.x, b.x), std::max(a.y, b.y), std::max(a.z, b.z)}};
}

Box CommonBox(const WorldMesh& a, const WorldMesh& b) {
    return {{std::max(a.boxMin.x, b.boxMin.x), std::max(a.boxMin.y, b.boxMin.y),
             std::max(a.boxMin.z, b.boxMin.z)},
            {std::min(a.boxMax.x, b.boxMax.x), std::min(a.boxMax.y, b.boxMax.y),
             std::min(a.boxMax.z, b.boxMax.z)}};
}

// Calls hit(normal, point) where edges of the first body go through faces of the second.
template <typename Hit>
bool FindCrossings(const Prop& edgesOf, const Prop& facesOf, const Box& region,
                   std::vector<int>& nearFaces, const Hit& hit) {
    nearFaces.clear();
    const std::vector<WorldFace>& faces = facesOf.worldMesh.faces;
    for (int i = 0; i < static_cast<int>(faces.size()); i++) {
        if (Overlap({faces[i].boxMin, faces[i].boxMax}, region)) {
            nearFaces.push_back(i);
        }
    }
    bool found = false;
    const std::vector<Vec3>& vertices = edgesOf.worldMesh.vertices;
    for (const ObjectEdge& edge : edgesOf.reducedMesh->edgeList) {
        const Vec3 &from = vertices[edge.a], &to = vertices[edge.b];
        const Box box = BoxOf(from, to);
        if (!Overlap(box, region)) {
            continue;
        }
        for (const int number : nearFaces) {
            const WorldFace& face = faces[number];
            if (!Overlap(box, {face.boxMin, face.boxMax})) {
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
    const Box region = CommonBox(propA.worldMesh, propB.worldMesh);
    if (region.min.x > region.max.x || region.min.y > region.max.y || region.min.z > region.max.z) {
        return false;
    }
    const auto append = [&](const Vec3& normal, const Vec3& point) {
        if (mode == CollisionMode::Contacts) {
            worker.contactPoints.push_back({0, normal, point, ContactKind::Prop, b});
        }
    };
    std::vector<int>& nearFaces = worker.nearFaces.faces;
    const bool throughB = FindCrossings(propA, propB, region, nearFaces, append);
    const bool throughA =
        FindCrossings(propB, propA, region, nearFaces,
                      [&](const Vec3& normal, const Vec3& point) { append(-normal, point); });
    return throughB || throughA;
}
