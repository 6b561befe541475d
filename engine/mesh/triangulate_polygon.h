#pragma once

// Triangles for polygons with holes in space.

#include <array>
#include <atomic>
#include <span>
#include <vector>

#include "engine/mesh/contours.h"
#include "engine/mesh/object3d.h"

struct Object3D;
struct ObjectFace;
struct ObjectVertex;

// How many polygons were triangulated, for the scene's statistics. Every thread adds to it.
extern std::atomic<int> triangulationCount;

// Adds the triangles of a polygon, as seen along the axis, to the others. Their corners are
// positions in the vertices; they turn as the outline does. The outline is the contour with the
// largest area and the others are holes in it, whichever way they run. A convex polygon becomes a
// fan from its first point; other ones get well-shaped triangles, which use every point.
//
// False: contours cross or a hole lies outside the outline, or an outline of five points or more
// runs counter-clockwise, seen from the tip of the axis, where faces with this normal run
// clockwise. The triangles are then the best that can be had.
[[nodiscard]] bool TriangulateContours(std::span<const ObjectVertex> vertices,
                                       const ContourList& contours, const Vec3& axis,
                                       std::vector<std::array<int, 3>>& triangles);

// Adds the polygon to an object, as vertices of its own and as faces that are copies of the given
// one but for their corners. Tags and groups of the vertices are 0.
[[nodiscard]] bool TriangulatePolygon(std::span<const ObjectVertex> vertices,
                                      const ContourList& contours, const Vec3& axis,
                                      Object3D& output, const ObjectFace& face = {});
