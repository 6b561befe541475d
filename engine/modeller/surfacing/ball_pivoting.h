#pragma once

// A surface over points by ball pivoting: a ball rolls over them, and three points that it touches
// at once make a triangle. Where it falls through, the surface has a hole.

#include "engine/modeller/surfacing/surface_triangles.h"

struct PivotRules {
    // Each new triangle has to look the way of the point that it reaches, or of the triangle that
    // it goes on from, or of both: the least cosine between them.
    bool pointNormalTest = true;
    bool edgeNormalTest = false;
    float leastCosine = 0.1f;
};

// The memory follows the number of points, whatever the radius. The result is the same on any
// machine. Cancelled: what has grown until then.
std::vector<Triangle> BallPivotSurface(std::span<const SurfacePoint> points, float radius,
                                       const PivotRules& rules, JobControl* control = nullptr);
