#include "engine/scene/view_culling.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "engine/math/float4.h"
#include "engine/mesh/transforms.h"
#include "engine/render/render_device.h"
#include "engine/scene/box_sides.h"
#include "engine/scene/posed_balls.h"
#include "engine/scene/scene_bounds.h"

namespace {

constexpr float noFarPlane = std::numeric_limits<float>::infinity();

struct Box {
    Float4 lower, upper; // x, y, z
};

Box CubeAround(const Vec3& centre, float size) {
    return {LanesOf(centre) - size, LanesOf(centre) + size};
}

// Where it stands now: its calculated vertices may be older.
Box WorldBoxOf(const SceneRecord& scene, int object) {
    const Object3D& mesh = *scene.worldObjects[object];
    const PositionBox box = scene.worldStates[object].springs != nullptr
                                ? CalculatedBoxOf(mesh)
                                : BoxInWorld(mesh, mesh.boxMin, mesh.boxMax);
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
bool HasCornerInView(const Viewpoint& view, const Box& box, float farPlane, ScreenPoint edge) {
    const Float4 x = {box.lower[0], box.upper[0], box.lower[0], box.upper[0]};
    const Float4 y = {box.lower[1], box.lower[1], box.upper[1], box.upper[1]};
    const Corners a = Corners{x, y, Splat(box.lower[2])}.Times(view.matrix);
    const Corners b = Corners{x, y, Splat(box.upper[2])}.Times(view.matrix);
    const Float4 behindA = _mm_cmplt_ps(a.z, Splat(0)), behindB = _mm_cmplt_ps(b.z, Splat(0));
    if (HoldsForAll(behindA, behindB) ||
        HoldsForAll(_mm_cmpgt_ps(a.z, Splat(farPlane)), _mm_cmpgt_ps(b.z, Splat(farPlane)))) {
        return false;
    }
    if (_mm_movemask_ps(_mm_or_ps(behindA, behindB)) != 0) {
        return true;
    }
    const Mat4& projection = view.scene.device->projectionMatrix;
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

// How deep a view of this scale is that shows the scene up to this distance.
float DepthOf(const SceneRecord& scene, float scale, float distance) {
    const bool isOfHeadset = scene.device != nullptr && scene.device->eyeFrustum;
    return isOfHeadset ? distance * ViewRangeScale(*scene.device) * scale : distance;
}

float FarPlaneOf(const Viewpoint& view) {
    return DepthOf(view.scene, view.scale, view.zfar);
}

ScreenPoint EdgeOf(const SceneRecord& scene) {
    return {scene.clipping, scene.clipping};
}

bool IsBoxSeen(const Viewpoint& view, const Box& box, float farPlane, ScreenPoint edge) {
    return view.scene.device == nullptr || IsInside(view.eye, box) ||
           IsInside(view.scene.target, box) || HasCornerInView(view, box, farPlane, edge);
}

// Rejects most of what is far off with a single point.
bool IsSphereNearView(const Viewpoint& view, const Vec3& centre, float radius, float farPlane) {
    const RenderDevice& device = *view.scene.device;
    const Vec3 inView = Transformed(centre, view.matrix);
    radius *= view.scale;
    if (inView.z - radius > farPlane || inView.z + radius < 0) {
        return false;
    }
    if (inView.z <= 0) {
        return true; // a point behind the eye has no place on the screen
    }
    const ScreenPoint p = Project(device, inView);
    const float reach = radius * device.projectionDistance / inView.z;
    const float edge = view.scene.clipping;
    return !(p.x + reach < -edge || p.y + reach < -edge || p.x - reach > edge ||
             p.y - reach > edge);
}

bool IsSphereSeen(const Viewpoint& view, const Vec3& centre, float radius, float farPlane) {
    const Box box = CubeAround(centre, radius);
    return view.scene.device == nullptr || IsInside(view.eye, box) ||
           IsInside(view.scene.target, box) ||
           (IsSphereNearView(view, centre, radius, farPlane) &&
            HasCornerInView(view, box, farPlane, EdgeOf(view.scene)));
}

bool IsBoxSeenWithMargin(const Viewpoint& view, const Vec3& centre, float size, float margin,
                         float farPlane) {
    const Box box = CubeAround(centre, size);
    return view.scene.device == nullptr || IsInside(view.eye, CubeAround(centre, margin)) ||
           IsInside(view.scene.target, box) ||
           HasCornerInView(view, box, farPlane, EdgeOf(view.scene));
}

} // namespace

Viewpoint::Viewpoint(const SceneRecord& scene)
    : scene(scene),
      matrix(scene.device != nullptr ? scene.device->viewMatrix : Mat4()),
      eye(scene.camera),
      zfar(scene.zfar),
      scale(ScaleOf(matrix)) {}

Viewpoint MirroredViewpoint(const SceneRecord& scene, const Mat4& reflection) {
    Viewpoint view(scene);
    Mat4Multiply(view.matrix, reflection, Mat4(view.matrix));
    view.eye = Transformed(view.eye, reflection);
    view.scale = ScaleOf(view.matrix);
    return view;
}

float ScaleOfView(const RenderDevice& device) {
    return ScaleOf(device.viewMatrix);
}

float ViewRangeScale(const RenderDevice& device) {
    return device.eyeFrustum ? 2 : 1;
}

bool TestSphereOcclusion(const Viewpoint& view, const Vec3& centre, float radius) {
    return IsSphereSeen(view, centre, radius, FarPlaneOf(view));
}

bool TestSphereOcclusionNoFar(const Viewpoint& view, const Vec3& centre, float radius) {
    return IsSphereSeen(view, centre, radius, noFarPlane);
}

bool IsShadowSphereInView(const Viewpoint& view, const Vec3& centre, float radius) {
    const float farPlane = DepthOf(view.scene, view.scale, view.scene.zfarShadows);
    return IsBoxSeen(view, CubeAround(centre, radius), farPlane, EdgeOf(view.scene));
}

bool IsBoxInView(const Viewpoint& view, const Vec3& centre, float size, float cameraMargin) {
    return IsBoxSeenWithMargin(view, centre, size, cameraMargin, FarPlaneOf(view));
}

bool IsBoxInViewNoFar(const Viewpoint& view, const Vec3& centre, float size, float cameraMargin) {
    return IsBoxSeenWithMargin(view, centre, size, cameraMargin, noFarPlane);
}

bool IsAddedObjectInView(const Viewpoint& view, int object) {
    const Object3D& mesh = *view.scene.addedObjects[object];
    const Mat4 placement = StandingPlacement(mesh);
    const PosedBall ball = HasPoses(view.scene, {true, object})
                               ? BallOfObject(view.scene, {true, object}, placement)
                               : BallOfBox(mesh, placement);
    float aspect = 1; // of the projection
    if (const RenderDevice* device = view.scene.device) {
        aspect = device->projectionMatrix[5] / device->projectionMatrix[0];
    }
    return IsBoxSeen(view, CubeAround(ball.centre, ball.radius), FarPlaneOf(view),
                     {std::max(aspect, 1.0f), 1});
}

bool IsWorldObjectInView(const Viewpoint& view, int object, bool inReflection) {
    const SceneRecord& scene = view.scene;
    const float edge = inReflection ? scene.exteriorReflectionOcclusion : scene.clipping;
    Box box = WorldBoxOf(scene, object);
    if (HasPoses(scene, {false, object})) {
        const PosedBall ball = StandingBall(scene, {false, object});
        box = CubeAround(ball.centre, ball.radius);
    }
    return IsBoxSeen(view, box, FarPlaneOf(view), {edge, edge});
}

bool IsPointBehindPlane(const SceneRecord& scene, const Vec3& point, const Mat4& view) {
    return Transformed(point, view).z <= DepthOf(scene, ScaleOf(view), scene.zfarShadows);
}

bool IsObjectInsideBounds(const Object3D& a, const Object3D& b, float margin) {
    return &a != &b && IsInsideBox(StandingPosition(a), b.calcBox, margin);
}
