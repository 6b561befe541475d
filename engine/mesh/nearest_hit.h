#pragma once

// The nearest face that a ray meets, by calculated positions and from either side.

#include "engine/mesh/ray_tests.h"

// The ray goes on beyond `through`, where the hit's fraction is 1. Of equally near faces the first.
std::optional<RayHit> IntersectRayObject(const Object3D& object, const Vec3& from,
                                         const Vec3& through);
