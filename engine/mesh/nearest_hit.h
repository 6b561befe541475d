#pragma once

// The nearest face that a ray meets, by calculated positions and from either side.

#include "engine/mesh/ray_tests.h"

// All that the probe meets, in the order of their numbers; by the object's tree once it has one.
std::vector<FaceMeeting> FindFacesOnProbe(const Object3D& object, const FaceProbe& probe);

// The same of a box: all faces whose own boxes reach into it.
std::vector<int> FindFacesInBox(const Object3D& object, const Vec3& min, const Vec3& max,
                                FacePositions positions);

// The ray goes on beyond `through`, where the hit's fraction is 1. Of equally near faces the first.
std::optional<RayHit> IntersectRayObject(const Object3D& object, const Vec3& from,
                                         const Vec3& through);

// Within 1,000 units, of the faces that show the start their front; with the side -1, their back.
// One that the start lies on doesn't count.
std::optional<RayHit> RayNearestFaceHit(const Object3D& object, const Vec3& from, Vec3 direction,
                                        float side);

// Whether the line through two points, which goes on beyond both, meets or touches the sphere.
bool LineHitsSphere(const Vec3& a, const Vec3& b, const Vec3& centre, float radius);
