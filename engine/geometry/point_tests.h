#pragma once

// Where points lie: over a face, beside the view, and along which directions.

#include <array>
#include <span>

#include "engine/mesh/object3d.h"

// Over or under it, by calculated positions. Its edges belong to it.
bool PointOverFace(const Object3D& object, int face, const Vec3& point);

// The side is 0 to 3; the frustum is the eye and four corners, as ViewFrustumCorners gives them.
bool PointOutsideFrustumSide(int side, const Vec3& point, const std::array<Vec3, 5>& frustum);

// The two directions along which the points of both lists spread most; x and y without any.
std::array<Vec3, 2> PrincipalAxesOfPointPairs(std::span<const Vec3> a, std::span<const Vec3> b);
