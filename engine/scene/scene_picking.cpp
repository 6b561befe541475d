#include "engine/scene/scene_picking.h"

#include "engine/mesh/ray_tests.h"
#include "engine/mesh/transforms.h"
#include "engine/render/device_matrices.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/skinned_vertices.h"
#include "engine/shapes/primitives.h"

namespace {

constexpr float rayLength = 1000;    // times the distance of the point that the view shows
constexpr float beforeHit = 0.9999f; // where a nearer one is looked for, as a fraction of the way

} // namespace

PickRay RayUnderCursor(const SceneRecord& scene, float x, float y, const Vec3& eye) {
    if (scene.device == nullptr) {
        return {eye, eye};
    }
    const Vec3 ray =
        scene.viewportWidth > 0
            ? RayThroughViewport(*scene.device, x, y, scene.viewportWidth, scene.viewportHeight)
            : UnprojectScreenPoint(*scene.device, x, y) - eye;
    return {eye, eye + ray * rayLength};
}

std::optional<Vec3> PickObjectPoint(const SceneRecord& scene, const Object3D& object, float x,
                                    float y, const Vec3& eye) {
    std::optional<Vec3> nearest;
    if (scene.device == nullptr) {
        return nearest;
    }
    Vec3 end = RayUnderCursor(scene, x, y, eye).end;
    // Faces are met by their numbers, not their distances.
    while (const std::optional<RayHit> hit = RayHitsObject(object, eye, end, eye)) {
        nearest = hit->point;
        end = eye + (hit->point - eye) * beforeHit;
    }
    return nearest;
}

bool IsBoxUnderCursor(const SceneRecord& scene, const Vec3& centre, float sizeX, float sizeY,
                      float sizeZ, float x, float y, const Vec3& eye) {
    Object3D box;
    CreateBoxMeshShared(box, sizeX, sizeY, sizeZ);
    box.x = centre.x;
    box.y = centre.y;
    box.z = centre.z;
    TransformObjectVertices(box);
    return PickObjectPoint(scene, box, x, y, eye).has_value();
}

int PickBoneMarker(const SceneRecord& scene, const Skeleton& skeleton, const Mat4& matrix, float x,
                   float y, const Vec3& eye, float scale) {
    if (scene.device == nullptr) {
        return -1;
    }
    const Vec3 end = RayUnderCursor(scene, x, y, eye).end;
    const float size = scale * scene.boneMarkerSize;
    Object3D box;
    CreateBoxMeshShared(box, size, size, size);
    Skeleton atRest = skeleton;
    for (const BoneMarker& marker : MakeBoneMarkers(atRest, atRest.root)) {
        Mat4 placement;
        Mat4TranslateVec(placement, marker.start);
        Mat4PostMultiply(placement, matrix);
        TransformObjectByMatrices(box, placement, placement);
        if (RayHitsObject(box, eye, end, eye)) {
            return marker.bone;
        }
    }
    return -1;
}
