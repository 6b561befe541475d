#include "engine/mesh/ray_tests.h"

#include <cassert>

#include "engine/mesh/face_tree.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/packed_mesh.h"

namespace {

// Debug builds compare what trees find with a look at all faces, unless that takes too long.
[[maybe_unused]] constexpr int mostFacesToCheck = 5000;

RayHit MakeHit(const FaceProbe& probe, const FaceMeeting& meeting, const Vec3& normal) {
    return {.face = meeting.face,
            .point = probe.from + probe.direction * meeting.distance,
            .normal = normal,
            .fraction = meeting.distance * (1 / probe.length),
            .distance = meeting.distance};
}

std::optional<RayHit> HitsFace(const FaceProbe& probe, const std::array<Vec3, 3>& corners,
                               const Vec3& normal) {
    FaceMeeting meeting;
    if (!MeetsTriangle(probe, corners, meeting.distance)) {
        return std::nullopt;
    }
    return MakeHit(probe, meeting, normal);
}

FaceMeeting FindFirstFaceCached(const Object3D& object, const FaceProbe& probe) {
    const FaceTree* const tree = object.rayCache.TreeOf(object, FacePositions::Calculated);
    if (tree == nullptr) {
        return FindFirstFace(object, probe);
    }
    const FaceMeeting meeting = FindFirstFace(*tree, probe);
    // Or somebody moved calculated positions or faces, and neither set `changed` nor reset
    // rayCache.
    assert(FaceCount(object) > mostFacesToCheck ||
           meeting.face == FindFirstFace(object, probe).face);
    return meeting;
}

std::optional<RayHit> HitsObject(const Object3D& object, FaceProbe probe, const Vec3& beyond) {
    assert(!IsLeftAsleep(object));
    if (!(probe.length > 0)) {
        return std::nullopt;
    }
    probe.beyond = Vec3Length(beyond - probe.from);
    const FaceMeeting meeting = FindFirstFaceCached(object, probe);
    if (meeting.face < 0) {
        return std::nullopt;
    }
    return MakeHit(probe, meeting, object.faces[meeting.face].calcNormal);
}

} // namespace

std::optional<RayHit> RayHitsFace(const Object3D& object, const Vec3& from, const Vec3& to,
                                  const ObjectFace& face) {
    return HitsFace(MakeFaceProbe(from, to), FaceCalcCorners(object, face), face.calcNormal);
}

std::optional<RayHit> LineHitsFace(const Object3D& object, const Vec3& from, const Vec3& to,
                                   const ObjectFace& face) {
    return HitsFace(MakeFaceProbe(from, to, TINY_EPSILON), FaceCalcCorners(object, face),
                    face.calcNormal);
}

std::optional<RayHit> RayHitsFaceKeyPosition(const Object3D& object, const Vec3& from,
                                             const Vec3& to, const ObjectFace& face,
                                             const Vec3& normal) {
    const std::array<Vec3, 3> corners = {object.vertices[face.n0].keyPosition,
                                         object.vertices[face.n1].keyPosition,
                                         object.vertices[face.n2].keyPosition};
    return HitsFace(MakeFaceProbe(from, to), corners, normal);
}

std::optional<RayHit> RayHitsObject(const Object3D& object, const Vec3& from, const Vec3& to,
                                    const Vec3& beyond) {
    return HitsObject(object, MakeFaceProbe(from, to), beyond);
}

std::optional<RayHit> LineHitsObject(const Object3D& object, const Vec3& from, const Vec3& to,
                                     const Vec3& beyond) {
    return HitsObject(object, MakeFaceProbe(from, to, TINY_EPSILON), beyond);
}

std::vector<FaceMeeting> FindFacesOnSegment(const Object3D& object, const Vec3& from,
                                            const Vec3& to) {
    const FaceProbe probe = MakeFaceProbe(from, to);
    const FaceTree* const tree = object.storedRayCache.TreeOf(object, FacePositions::Stored);
    if (tree == nullptr) {
        // The faces of larger meshes are shared among the threads.
        const bool isBeside =
            FaceCount(object) <= parallelGrain && !MeetsBox(probe, BoxOfStoredFaces(object));
        return isBeside ? std::vector<FaceMeeting>()
                        : FindAllFaces(object, probe, FacePositions::Stored);
    }
    std::vector<FaceMeeting> found = FindAllFaces(*tree, probe);
    // Or somebody moved vertices or faces, and didn't set `changed`.
    assert(FaceCount(object) > mostFacesToCheck ||
           found.size() == FindAllFaces(object, probe, FacePositions::Stored).size());
    return found;
}

Vec2 FaceMapAtPoint(const Object3D& object, int face, const Vec3& point) {
    const ObjectFace& f = object.faces[face];
    return FaceMapAtPoint(object, f, FaceCalcCorners(object, f), point);
}

Vec2 FaceMapAtPoint(const Object3D& object, const ObjectFace& face,
                    const std::array<Vec3, 3>& corners, const Vec3& point) {
    const auto& [a, b, c] = corners;
    const auto map = [&](int corner) {
        const ObjectVertex& vertex = object.vertices[Corner(face, corner)];
        return Vec2{vertex.u, vertex.v};
    };
    // Shares of the triangle's area across from each corner.
    const Vec3 normal = Cross(b - a, c - a);
    const float area = Vec3LengthSquared(normal);
    if (!(area > 0)) {
        return map(0);
    }
    const float shareB = Vec3Dot(Cross(point - a, c - a), normal) / area;
    const float shareC = Vec3Dot(Cross(b - a, point - a), normal) / area;
    return map(0) * (1 - shareB - shareC) + map(1) * shareB + map(2) * shareC;
}
