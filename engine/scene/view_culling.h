#pragma once

// Can it be seen? Each test answers for the device's view and projection at the moment: whoever
// draws from a lamp or in a mirror sets that view first. What straddles an edge counts as visible,
// and so does everything without a device. Nothing is stored; the tests are made for thousands of
// calls a frame.

#include "engine/math/vectors.h"

struct Object3D;
struct RenderDevice;
struct SceneRecord;

// Cubes around the centre that reach as far as the radius. Beyond zfar nothing is seen, apart from
// the tests that say NoFar.
bool TestSphereOcclusion(const SceneRecord& scene, const Vec3& centre, float radius);
bool TestSphereOcclusionNoFar(const SceneRecord& scene, const Vec3& centre, float radius);
bool IsShadowSphereInView(const SceneRecord& scene, const Vec3& centre,
                          float radius); // zfarShadows
// An eye nearer to the centre than the margin, along each axis, sees the cube anyway.
bool IsBoxInView(const SceneRecord& scene, const Vec3& centre, float size, float cameraMargin);
bool IsBoxInViewNoFar(const SceneRecord& scene, const Vec3& centre, float size, float cameraMargin);

// These two must exist. In reflections the world has an edge of its own: see
// exteriorReflectionOcclusion.
bool IsAddedObjectInView(const SceneRecord& scene, int object);
bool IsWorldObjectInView(const SceneRecord& scene, int object, bool inReflection = false);

// ---- Related questions

// How much larger than it is the device's view shows the scene: headsets can scale it.
float ScaleOfView(const RenderDevice& device);
// Of the distances and radii that objects are left out by: the eyes of headsets see farther.
float ViewRangeScale(const RenderDevice& device);

// Whether the point is within zfarShadows of this view.
bool IsPointBehindPlane(const SceneRecord& scene, const Vec3& point, const Mat4& view);

// Whether a stands in the box of b, grown by the margin. No object is inside itself.
bool IsObjectInsideBounds(const Object3D& a, const Object3D& b, float margin);
