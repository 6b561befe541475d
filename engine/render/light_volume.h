#pragma once

// What a light reaches through a triangle, and what of other surfaces lies there. All places are
// seen from the light: it stands at the origin.

#include <array>
#include <optional>
#include <vector>

#include "engine/math/vectors.h"

// A pyramid with the light at its tip; inside lies before all of its planes.
struct LightVolume {
    std::array<Vec4, 5> planes; // through the edges, then one behind the face and one at the tip
    Vec3 normal;                // of the face
    float distance = 0;         // of the face's plane
};

struct CasterVertex {
    Vec3 position;
    Vec2 map;
    int number = -1; // within its surface; -1: a cut made it
};

// Nothing: the light sees the face from behind or from its edge. What lies behind the face is
// outside, but for a tenth of the way to the light: surfaces often stand in the face's plane.
std::optional<LightVolume> MakeLightVolume(const std::array<Vec3, 3>& corners, const Vec3& normal);

// Whether the light would throw the point onto the face's plane.
bool IsBeforeFace(const LightVolume& volume, const Vec3& point);
// Whether something within the ball may lie inside.
bool MayReachBall(const LightVolume& volume, const Vec3& centre, float radius);

// Cuts a flat convex polygon down to what lies inside. Empty: nothing does.
void CutToVolume(std::vector<CasterVertex>& polygon, const LightVolume& volume,
                 std::vector<CasterVertex>& scratch);

// Where the light throws a point inside the volume onto the face's plane.
Vec3 ProjectOntoFace(const LightVolume& volume, const Vec3& point);
