#include "engine/scene/view_culling.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "engine/math/float4.h"
#include "engine/mesh/transforms.h"
#include "engine/render/render_device.h"
#include "engine/scene/box_sides.h"
#include "engine/scene/scene_bounds.h"

namespace {

constexpr float noFarPlane = std::numeric_limits<float>::infinity();

struct Box {
    Float4 lower, upper; // x, y, z
};

Box CubeAround(const Vec3& centre, float size) {
    return {LanesOf(centre) - size, LanesOf(centre) + size};
}

Box WorldBoxOf(const Object3D& object) {
    const PositionBox box = CalculatedBoxOf(object);
    return {LanesOf(box.min), LanesOf(box.max)};
}

bool IsInside(const Vec3& p, const Box& box) {
    return AxesInside(LanesOf(p), box.lower, box.upper) == allAxes;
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

// Four corners of a box. Their numbers are those that Transformed and Project give, to the bit.
struct Corners {
    Float4 x, y, z;

    Float4 TimesColumn(const Mat4& m, int column) const {
        return x * m[column] + y * m[4 + column] + z * m[8 + column] + m[12 + column];
    }
    Corners Times(const Mat4& m) const {
        return {TimesColumn(m, 0), TimesColumn(m, 1), TimesColumn(m, 2)};
    }
};

// Of the results of two comparisons.
bool HoldsForAll(Float4 a, Float4 b) {
    return _mm_movemask_ps(_mm_and_ps(a, b)) == 15;
}

// False: all corners are beyond the same edge. One behind the eye is beside none.
bool IsBoxSeen(const RenderDevice& device, const Box& box, float farPlane, ScreenPoint edge) {
    const Float4 x = {box.lower[0], box.upper[0], box.lower[0], box.upper[0]};
    const Float4 y = {box.lower[1], box.lower[1], box.upper[1], box.upper[1]};
    const Corners a = Corners{x, y, Splat(box.lower[2])}.Times(device.viewMatrix);
    const Corners b = Corners{x, y, Splat(box.upper[2])}.Times(device.viewMatrix);
    const Float4 behindA = _mm_cmplt_ps(a.z, Splat(0)), behindB = _mm_cmplt_ps(b.z, Splat(0));
    if (HoldsForAll(behindA, behindB) ||
        HoldsForAll(_mm_cmpgt_ps(a.z, Splat(farPlane)), _mm_cmpgt_ps(b.z, Splat(farPlane)))) {
        return false;
    }
    if (_mm_movemask_ps(_mm_or_ps(behindA, behindB)) != 0) {
        return true;
    }
    const Mat4& projection = device.projectionMatrix;
    const Float4 wA = a.TimesColumn(projection, 3), wB = b.TimesColumn(projection, 3);
    const auto isBeside = [&](int column, float limit) {
        const Float4 ofA = a.TimesColumn(projection, column) / wA;
        const Float4 ofB = b.TimesColumn(projection, column) / wB;
        // Written so that what is no number counts as outside.
        return HoldsForAll(_mm_cmpnge_ps(ofA, Splat(-limit)), _mm_cmpnge_ps(ofB, Splat(-limit))) ||
               HoldsForAll(_mm_cmpgt_ps(ofA, Splat(limit)), _mm_cmpgt_ps(ofB, Splat(limit)));
    };
    return !isBeside(0, edge.x) && !isBeside(1, edge.y);
}

float ScaleOf(const Mat4& view) {
    return Vec3Length({view[0], view[1], view[2]});
}

// How deep the view is that shows the scene up to this distance.
float DepthOf(const SceneRecord& scene, const Mat4& view, float distance) {
    const bool isOfHeadset = scene.device != nullptr && scene.device->eyeFrustum;
    return isOfHeadset ? distance * ViewRangeScale(*scene.device) * ScaleOf(view) : distance;
}

float FarPlaneOf(const SceneRecord& scene, float distance) {
    return scene.device != nullptr ? DepthOf(scene, scene.device->viewMatrix, distance) : distance;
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
    radius *= ScaleOfView(device);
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

float ScaleOfView(const RenderDevice& device) {
    return ScaleOf(device.viewMatrix);
}

float ViewRangeScale(const RenderDevice& device) {
    return device.eyeFrustum ? 2 : 1;
}

bool TestSphereOcclusion(const SceneRecord& scene, const Vec3& centre, float radius) {
    return IsSphereSeen(scene, centre, radius, FarPlaneOf(scene, scene.zfar));
}

bool TestSphereOcclusionNoFar(const SceneRecord& scene, const Vec3& centre, float radius) {
    return IsSphereSeen(scene, centre, radius, noFarPlane);
}

bool IsShadowSphereInView(const SceneRecord& scene, const Vec3& centre, float radius) {
    return IsCubeSeen(scene, centre, radius, FarPlaneOf(scene, scene.zfarShadows));
}

bool IsBoxInView(const SceneRecord& scene, const Vec3& centre, float size, float cameraMargin) {
    return IsBoxSeenWithMargin(scene, centre, size, cameraMargin, FarPlaneOf(scene, scene.zfar));
}

bool IsBoxInViewNoFar(const SceneRecord& scene, const Vec3& centre, float size,
                      float cameraMargin) {
    return IsBoxSeenWithMargin(scene, centre, size, cameraMargin, noFarPlane);
}

bool IsAddedObjectInView(const SceneRecord& scene, int object) {
    const Object3D& mesh = *scene.addedObjects[object];
    const Vec3 place = StandingPosition(mesh);
    float aspect = 1; // of the projection
    if (scene.device != nullptr) {
        aspect = scene.device->projectionMatrix[5] / scene.device->projectionMatrix[0];
    }
    return IsBoxSeen(scene, CubeAround(place + mesh.boxCentre, BoxRadius(mesh)),
                     FarPlaneOf(scene, scene.zfar), {std::max(aspect, 1.0f), 1});
}

bool IsWorldObjectInView(const SceneRecord& scene, int object, bool inReflection) {
    const float edge = inReflection ? scene.exteriorReflectionOcclusion : scene.clipping;
    return IsBoxSeen(scene, WorldBoxOf(*scene.worldObjects[object]), FarPlaneOf(scene, scene.zfar),
                     {edge, edge});
}

bool IsPointBehindPlane(const SceneRecord& scene, const Vec3& point, const Mat4& view) {
    return Transformed(point, view).z <= DepthOf(scene, view, scene.zfarShadows);
}

bool IsObjectInsideBounds(const Object3D& a, const Object3D& b, float margin) {
    return &a != &b && IsInsideBox({a.x, a.y, a.z}, b.calcBox, margin);
}
