#include "engine/mesh/ray_tests.h"

#include <algorithm>
#include <cassert>
#include <optional>

#include "engine/mesh/face_tree.h"

struct RayCache {
    // What the tests saw; any difference starts the cache anew.
    const ObjectFace* faces = nullptr;
    const ObjectVertex* vertices = nullptr;
    size_t faceCount = 0;
    uint32_t timesChanged = 0;

    int testsWithoutTree = 0;
    std::optional<FaceTree> tree;
};

namespace {

// Building a tree takes about as long as this many tests of all faces.
constexpr int testsBeforeTree = 32;
constexpr int fewestFacesForTree = 64;

void Record(RayHit& hit, const FaceProbe& probe, float distance, const Vec3& normal) {
    hit.distance = distance;
    hit.fraction = distance * (1 / probe.length);
    hit.point = probe.from + probe.direction * distance;
    hit.normal = normal;
}

bool HitsFace(RayHit& hit, const FaceProbe& probe, const std::array<Vec3, 3>& corners,
              const Vec3& normal) {
    float distance;
    if (!MeetsTriangle(probe, corners, distance)) {
        return false;
    }
    Record(hit, probe, distance, normal);
    return true;
}

// Null: looking at all faces is still quicker than building a tree.
const FaceTree* TreeOf(const Object3D& object, std::shared_ptr<RayCache>& cache,
                       FacePositions positions) {
    if (FaceCount(object) < fewestFacesForTree) {
        return nullptr;
    }
    if (!cache || cache->faces != object.faces.data() ||
        cache->vertices != object.vertices.data() || cache->faceCount != object.faces.size() ||
        cache->timesChanged != object.changed.TimesSet()) {
        cache = std::make_shared<RayCache>(RayCache{.faces = object.faces.data(),
                                                    .vertices = object.vertices.data(),
                                                    .faceCount = object.faces.size(),
                                                    .timesChanged = object.changed.TimesSet()});
    }
    if (!cache->tree && cache->testsWithoutTree++ < testsBeforeTree) {
        return nullptr;
    }
    if (!cache->tree) {
        cache->tree = BuildFaceTree(object, positions);
    }
    return &*cache->tree;
}

FaceMeeting FindFirstFaceCached(Object3D& object, const FaceProbe& probe) {
    const FaceTree* const tree = TreeOf(object, object.rayCache, FacePositions::Calculated);
    if (tree == nullptr) {
        return FindFirstFace(object, probe);
    }
    const FaceMeeting meeting = FindFirstFace(*tree, probe);
    // Or somebody moved calculated positions or faces, and neither set `changed` nor reset
    // rayCache.
    assert(meeting.face == FindFirstFace(object, probe).face);
    return meeting;
}

bool HitsObject(Object3D& object, FaceProbe probe, const Vec3& beyond) {
    if (!(probe.length > 0)) {
        return false;
    }
    probe.beyond = Vec3Length(beyond - probe.from);
    const FaceMeeting meeting = FindFirstFaceCached(object, probe);
    if (meeting.face < 0) {
        return false;
    }
    Record(object.hit, probe, meeting.distance, object.faces[meeting.face].calcNormal);
    object.hit.face = meeting.face;
    return true;
}

} // namespace

bool RayHitsFace(Object3D& object, const Vec3& from, const Vec3& to, const ObjectFace& face) {
    return RayHitsFace(object.hit, object, from, to, face);
}

bool LineHitsFace(Object3D& object, const Vec3& from, const Vec3& to, const ObjectFace& face) {
    return HitsFace(object.hit, MakeFaceProbe(from, to, TINY_EPSILON),
                    FaceCalcCorners(object, face), face.calcNormal);
}

bool RayHitsFaceKeyPosition(Object3D& object, const Vec3& from, const Vec3& to,
                            const ObjectFace& face, const Vec3& normal) {
    const std::array<Vec3, 3> corners = {object.vertices[face.n0].keyPosition,
                                         object.vertices[face.n1].keyPosition,
                                         object.vertices[face.n2].keyPosition};
    return HitsFace(object.hit, MakeFaceProbe(from, to), corners, normal);
}

bool RayHitsFace(RayHit& hit, const Object3D& object, const Vec3& from, const Vec3& to,
                 const ObjectFace& face) {
    return HitsFace(hit, MakeFaceProbe(from, to), FaceCalcCorners(object, face), face.calcNormal);
}

bool RayHitsObject(Object3D& object, const Vec3& from, const Vec3& to, const Vec3& beyond) {
    return HitsObject(object, MakeFaceProbe(from, to), beyond);
}

bool LineHitsObject(Object3D& object, const Vec3& from, const Vec3& to, const Vec3& beyond) {
    return HitsObject(object, MakeFaceProbe(from, to, TINY_EPSILON), beyond);
}

std::vector<FaceMeeting> FindFacesOnSegment(Object3D& object, const Vec3& from, const Vec3& to) {
    const FaceProbe probe = MakeFaceProbe(from, to);
    const FaceTree* const tree = TreeOf(object, object.storedRayCache, FacePositions::Stored);
    if (tree == nullptr) {
        return FindAllFaces(object, probe, FacePositions::Stored);
    }
    std::vector<FaceMeeting> found = FindAllFaces(*tree, probe);
    // Or somebody moved vertices or faces, and didn't set `changed`.
    assert(found.size() == FindAllFaces(object, probe, FacePositions::Stored).size());
    return found;
}

Vec2 FaceMapAtPoint(const Object3D& object, int face, const Vec3& point) {
    const ObjectFace& f = object.faces[face];
    const auto [a, b, c] = FaceCalcCorners(object, f);
    const auto map = [&](int corner) {
        const ObjectVertex& vertex = object.vertices[Corner(f, corner)];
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
