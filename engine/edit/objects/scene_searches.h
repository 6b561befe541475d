#pragma once

// Small questions about a scene that several commands ask.

#include <memory>

#include "engine/math/vectors.h"

struct Object3D;
struct SceneRecord;
struct VegetationObject;

// Of equally near plants the first; 0 if there is none.
int FindNearestVegetal(const SceneRecord& scene, const Vec3& point);

// Where the child hangs on the added object, in that one's space; zeros if they aren't linked.
Vec3 GetLinkOffset(const SceneRecord& scene, int parent, int child);

// A box that stands around the plant and its foot, a little larger than they are.
std::unique_ptr<Object3D> BuildVegetalBoxObject(const VegetationObject& plant);

float DistancePointSegment(const Vec3& point, const Vec3& a, const Vec3& b);
