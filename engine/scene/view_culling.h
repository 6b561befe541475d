#pragma once

// Can it be seen? What straddles an edge counts as visible, and so does everything without a
// device. Nothing is stored; the tests are made for thousands of calls a frame.

#include "engine/math/vectors.h"

struct Object3D;
struct RenderDevice;
struct SceneRecord;

// From where a scene is seen. The projection is the device's at the moment.
struct Viewpoint {
    // By the scene's camera, with the device's view at the moment. Whoever wants no other one gives
    // the tests the scene itself.
    Viewpoint(const SceneRecord& scene);

    const SceneRecord& scene;
    Mat4 matrix;
    Vec3 eye;
    float zfar;
    float scale; // how much larger than it is the matrix shows the scene: headsets can scale it
};

// From behind a mirror: what is seen in it from the scene's viewpoint.
Viewpoint MirroredViewpoint(const SceneRecord& scene, const Mat4& reflection);

// Cubes around the centre that reach as far as the radius. Beyond zfar nothing is seen, apart from
// the tests that say NoFar.
bool TestSphereOcclusion(const Viewpoint& view, const Vec3& centre, float radius);
bool TestSphereOcclusionNoFar(const Viewpoint& view, const Vec3& centre, float radius);
bool IsShadowSphereInView(const Viewpoint& view, const Vec3& centre, float radius); // zfarShadows
// An eye nearer to the centre than the margin, along each axis, sees the cube anyway.
bool IsBoxInView(const Viewpoint& view, const Vec3& centre, float size, float cameraMargin);
bool IsBoxInViewNoFar(const Viewpoint& view, const Vec3& centre, float size, float cameraMargin);

// These two must exist. In reflections the world has an edge of its own: see
// exteriorReflectionOcclusion.
bool IsAddedObjectInView(const Viewpoint& view, int object);
bool IsWorldObjectInView(const Viewpoint& view, int object, bool inReflection = false);

// ---- Related questions

// How much larger than it is the device's view shows the scene: headsets can scale it.
float ScaleOfView(const RenderDevice& device);
// Of the distances and radii that objects are left out by: the eyes of headsets see farther.
float ViewRangeScale(const RenderDevice& device);

// Whether the point is within zfarShadows of this view.
bool IsPointBehindPlane(const SceneRecord& scene, const Vec3& point, const Mat4& view);

// Whether a stands in the box of b, grown by the margin. No object is inside itself.
bool IsObjectInsideBounds(const Object3D& a, const Object3D& b, float margin);
