#include "engine/scene/view_culling.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "engine/render/render_device.h"
#include "engine/scene/scene_bounds.h"

namespace {

constexpr float noFarPlane = std::numeric_limits<float>::infinity();

struct Box {
    Vec3 lower, upper;
};

Box CubeAround(const Vec3& centre, float size) {
    const Vec3 reach = {size, size, size};
    return {centre - reach, centre + reach};
}

bool IsInside(const Vec3& p, const Box& box) {
    return p.x > box.lower.x && p.x < box.upper.x && p.y > box.lower.y && p.y < box.upper.y &&
           p.z > box.lower.z && p.z < box.upper.z;
}

// 1 is the edge of the view.
struct ScreenPoint {
    float x, y;
};

ScreenPoint Project(const RenderDevice& device, const Vec3& inView) {
    const Mat4& m = device.projectionMatrix;
    const Vec3 p = Transformed(inView, m);
    const float w = inView.x * m[3] + inView.y * m[7] + inView.z * m[11] + m[15];
    return {p.x / w, p.y / w};
}

// What a corner can be beyond.
enum ViewEdge {
    behindEye = 1,
    beyondFarPlane = 2,
    leftOf = 4,
    rightOf = 8,
    above = 16,
    below = 32
};

// False: all corners are beyond the same edge. The first corner that is seen ends the test.
bool IsBoxSeen(const RenderDevice& device, const Box& box, float farPlane, ScreenPoint edge) {
    int shared = ~0; // edges that all corners so far are beyond
    for (int corner = 0; corner < 8 && shared != 0; corner++) {
        const Vec3 place = {corner & 1 ? box.upper.x : box.lower.x,
                            corner & 2 ? box.upper.y : box.lower.y,
                            corner & 4 ? box.upper.z : box.lower.z};
        const Vec3 inView = Transformed(place, device.viewMatrix);
        int edges = inView.z > farPlane ? beyondFarPlane : 0;
        if (inView.z < 0) {
            edges |= behindEye;
        } else {
            const ScreenPoint p = Project(device, inView);
            // Written so that what is no number counts as outside.
            edges |= (!(p.x >= -edge.x) ? leftOf : 0) | (p.x > edge.x ? rightOf : 0) |
                     (!(p.y >= -edge.y) ? above : 0) | (p.y > edge.y ? below : 0);
        }
        shared &= edges;
    }
    return shared == 0;
}

bool IsBoxSeen(const SceneRecord& scene, const Box& box, float farPlane, ScreenPoint edge) {
    return scene.device == nullptr || IsInside(scene.camera, box) || IsInside(scene.target, box) ||
           IsBoxSeen(*scene.device, box, farPlane, edge);
}

bool IsCubeSeen(const SceneRecord& scene, const Vec3& centre, float size, float farPlane) {
    return IsBoxSeen(scene, CubeAround(centre, size), farPlane, {scene.clipping, scene.clipping});
}

// Rejects most of what is far off with a single point.
bool IsSphereNearView(const SceneRecord& scene, const Vec3& centre, float radius, float farPlane) {
    const RenderDevice& device = *scene.device;
    const Vec3 inView = Transformed(centre, device.viewMatrix);
    if (inView.z - radius > farPlane || inView.z + radius < 0) {
        return false;
    }
    if (inView.z <= 0) {
        return true; // a point behind the eye has no place on the screen
    }
    const ScreenPoint p = Project(device, inView);
    const float reach = radius * device.projectionDistance / inView.z;
    const float edge = scene.clipping;
    return !(p.x + reach < -edge || p.y + reach < -edge || p.x - reach > edge ||
             p.y - reach > edge);
}

bool IsSphereSeen(const SceneRecord& scene, const Vec3& centre, float radius, float farPlane) {
    const Box box = CubeAround(centre, radius);
    return scene.device == nullptr || IsInside(scene.camera, box) || IsInside(scene.target, box) ||
           (IsSphereNearView(scene, centre, radius, farPlane) &&
            IsBoxSeen(*scene.device, box, farPlane, {scene.clipping, scene.clipping}));
}

bool IsBoxSeenWithMargin(const SceneRecord& scene, const Vec3& centre, float size, float margin,
                         float farPlane) {
    const Box box = CubeAround(centre, size);
    return scene.device == nullptr || IsInside(scene.camera, CubeAround(centre, margin)) ||
           IsInside(scene.target, box) ||
           IsBoxSeen(*scene.device, box, farPlane, {scene.clipping, scene.clipping});
}

} // namespace

bool TestSphereOcclusion(const SceneRecord& scene, const Vec3& centre, float radius) {
    return IsSphereSeen(scene, centre, radius, scene.zfar);
}

bool TestSphereOcclusionNoFar(const SceneRecord& scene, const Vec3& centre, float radius) {
    return IsSphereSeen(scene, centre, radius, noFarPlane);
}

bool IsShadowSphereInView(const SceneRecord& scene, const Vec3& centre, float radius) {
    return IsCubeSeen(scene, centre, radius, scene.zfarShadows);
}

bool IsBoxInView(const SceneRecord& scene, const Vec3& centre, float size, float cameraMargin) {
    return IsBoxSeenWithMargin(scene, centre, size, cameraMargin, scene.zfar);
}

bool IsBoxInViewNoFar(const SceneRecord& scene, const Vec3& centre, float size,
                      float cameraMargin) {
    return IsBoxSeenWithMargin(scene, centre, size, cameraMargin, noFarPlane);
}

bool IsObjectSphereInView(const SceneRecord& scene, const Object3D& object) {
    return IsCubeSeen(scene, TranslationOf(object.placementMatrix) + object.boxCentre,
                      BoxRadius(object), scene.zfar);
}

bool IsAddedObjectInView(const SceneRecord& scene, int object) {
    const Object3D& mesh = *scene.addedObjects[object];
    const Vec3 place =
        mesh.placedByMatrix ? TranslationOf(mesh.placementMatrix) : Vec3{mesh.x, mesh.y, mesh.z};
    float aspect = 1; // of the projection
    if (scene.device != nullptr) {
        aspect = scene.device->projectionMatrix[5] / scene.device->projectionMatrix[0];
    }
    return IsBoxSeen(scene, CubeAround(place + mesh.boxCentre, BoxRadius(mesh)), scene.zfar,
                     {std::max(aspect, 1.0f), 1});
}

bool IsWorldObjectInView(const SceneRecord& scene, int object, bool inReflection) {
    const std::array<float, 6>& box = scene.worldObjects[object]->calcBox;
    const float edge = inReflection ? scene.exteriorReflectionOcclusion : scene.clipping;
    return IsBoxSeen(scene, {{box[0], box[2], box[4]}, {box[1], box[3], box[5]}}, scene.zfar,
                     {edge, edge});
}

bool IsPointBehindPlane(const SceneView& scene, const Vec3& point, const Mat4& view) {
    return Transformed(point, view).z <= scene.zfarShadows;
}

bool IsObjectInsideBounds(const Object3D& a, const Object3D& b, float margin) {
    const std::array<float, 6>& box = b.calcBox;
    const Vec3 grown = {margin, margin, margin};
    const Vec3 lower = Vec3{box[0], box[2], box[4]} - grown;
    const Vec3 upper = Vec3{box[1], box[3], box[5]} + grown;
    return &a != &b && IsInside({a.x, a.y, a.z}, {lower, upper});
}

bool ProjectOntoLightAxis(const Vec3& origin, Vec3& axis, const Vec3& point, float radius) {
    const float scale = 1 / Vec3Length(axis);
    const float along = Vec3Dot(axis * scale, point - origin) * scale; // 1: the end of the axis
    if (!(along >= 0)) {
        return false;
    }
    axis *= along;
    const float distance = Vec3Length(origin + axis - point);
    return distance >= along * radius ? along > 1 : along + radius * scale >= 1;
}
