#pragma once

// Contours: closed polygons as lists of vertices, which close from the last to the first.

#include <span>
#include <vector>

#include "engine/math/vectors.h"
#include "engine/mesh/planar_triangulation.h"

struct ObjectVertex;

using Contour = std::vector<int>; // positions in an array of vertices
using ContourList = std::vector<Contour>;

// The contour's points as seen from the tip of the normal, one for each.
std::vector<PlanarPoint> FlattenContour(const Contour& contour,
                                        std::span<const ObjectVertex> vertices, const Vec3& normal);
// Positive: counter-clockwise.
double OutlineArea(std::span<const PlanarPoint> outline);

// Removes points that stand less than minimumLengthScale * TINY_EPSILON before the next one, and
// points on a straight line or at the tip of a spike, to coplanarToleranceScale. Vertices that are
// marked in `kept` stay. May leave fewer than three points.
void SimplifyContour(Contour& contour, std::span<const ObjectVertex> vertices,
                     const std::vector<bool>& kept = {});
// Removes only points that lie between their neighbours as well as floats can, so that the area
// stays: the tips of narrow parts are kept.
void RemovePointsOnEdges(Contour& contour, std::span<const ObjectVertex> vertices,
                         const std::vector<bool>& kept = {});
