#include "engine/mesh/nearest_hit.h"

#include <algorithm>

#include "engine/mesh/face_tree.h"

std::vector<FaceMeeting> FindFacesOnProbe(const Object3D& object, const FaceProbe& probe) {
    const FaceTree* tree = object.rayCache.TreeOf(object, FacePositions::Calculated);
    return tree != nullptr ? FindAllFaces(*tree, probe)
                           : FindAllFaces(object, probe, FacePositions::Calculated);
}

std::vector<int> FindFacesInBox(const Object3D& object, const Vec3& min, const Vec3& max,
                                FacePositions positions) {
    const ProbeBox box = {{min.x, min.y, min.z}, {max.x, max.y, max.z}};
    const RayCache& cache =
        positions == FacePositions::Stored ? object.storedRayCache : object.rayCache;
    if (const FaceTree* tree = cache.TreeOf(object, positions)) {
        return FindFacesInBox(*tree, box);
    }
    if (positions == FacePositions::Stored && !DoBoxesMeet(BoxOfStoredFaces(object), box)) {
        return {};
    }
    std::vector<int> found;
    for (int i = 0; i < FaceCount(object); i++) {
        if (DoBoxesMeet(BoxOfFace(FaceCornersBy(object, object.faces[i], positions)), box)) {
            found.push_back(i);
        }
    }
    return found;
}

std::optional<RayHit> IntersectRayObject(const Object3D& object, const Vec3& from,
                                         const Vec3& through) {
    constexpr float farthestFraction = 100000;
    FaceProbe probe = MakeFaceProbe(from, through);
    const float length = probe.length;
    if (!(length > 0)) {
        return std::nullopt;
    }
    probe.length *= farthestFraction;
    const std::vector<FaceMeeting> meetings = FindFacesOnProbe(object, probe);
    if (meetings.empty()) {
        return std::nullopt;
    }
    const FaceMeeting& nearest = *std::ranges::min_element(meetings, {}, &FaceMeeting::distance);
    return RayHit{.face = nearest.face,
                  .point = from + probe.direction * nearest.distance,
                  .normal = object.faces[nearest.face].calcNormal,
                  .fraction = nearest.distance / length,
                  .distance = nearest.distance};
}

std::optional<RayHit> RayNearestFaceHit(const Object3D& object, const Vec3& from, Vec3 direction,
                                        float side) {
    constexpr float reach = 1000;
    Vec3Normalize(direction);
    std::optional<RayHit> nearest;
    for (const auto& [face, distance] :
         FindFacesOnProbe(object, MakeFaceProbe(from, from + direction * reach))) {
        const Vec3& normal = object.faces[face].calcNormal;
        if (Vec3Dot(normal, direction) * side < 0 && distance > 0 &&
            (!nearest || distance < nearest->distance)) {
            nearest = {face, from + direction * distance, normal, distance / reach, distance};
        }
    }
    return nearest;
}

bool LineHitsSphere(const Vec3& a, const Vec3& b, const Vec3& centre, float radius) {
    const Vec3 along = b - a;
    return Vec3LengthSquared(Cross(along, centre - a)) <=
           radius * radius * Vec3LengthSquared(along);
}
