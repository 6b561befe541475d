#pragma once

// What is under a point of the screen. The eye is where the view's rays start, x and y are pixels
// of the view. They reach 1,000 units far. Without a device nothing is met.

#include <optional>

#include "engine/math/vectors.h"

struct Object3D;
struct SceneRecord;
struct Skeleton;

struct PickRay {
    Vec3 eye, end;
};
// Without a device it has no length.
PickRay RayUnderCursor(const SceneRecord& scene, float x, float y, const Vec3& eye);

// Where the ray meets the object first. TransformObjectVertices comes before it.
std::optional<Vec3> PickObjectPoint(const SceneRecord& scene, const Object3D& object, float x,
                                    float y, const Vec3& eye);

bool IsBoxUnderCursor(const SceneRecord& scene, const Vec3& centre, float sizeX, float sizeY,
                      float sizeZ, float x, float y, const Vec3& eye);

// The bone whose joint at rest is met, as a cube of boneMarkerSize times the scale; -1: none. The
// matrix puts the skeleton into the world.
int PickBoneMarker(const SceneRecord& scene, const Skeleton& skeleton, const Mat4& matrix, float x,
                   float y, const Vec3& eye, float scale);
