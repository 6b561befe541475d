#pragma once

// Triangles for the inside of outlines in the plane: a constrained Delaunay triangulation.

#include <array>
#include <span>
#include <vector>

struct PlanarPoint {
    double x = 0, y = 0;
};

// Positive: c lies to the left of the line from a to b. The result is twice the triangle's area.
inline double SideOfLine(const PlanarPoint& a, const PlanarPoint& b, const PlanarPoint& c) {
    return (b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x);
}

// A closed row of positions in an array of points.
using PlanarOutline = std::vector<int>;

// Fills what lies to the left of the outlines with well-shaped triangles that run
// counter-clockwise, and adds them to the others. Every point of an outline becomes a corner, even
// on a straight line. Outlines may touch, and share points; a stretch that is run through both ways
// is no border.
//
// False: outlines cross by more than the tolerance, or run round an area twice or the wrong way.
// The triangles are then the best that can be had.
[[nodiscard]] bool TriangulatePlane(std::span<const PlanarPoint> points,
                                    std::span<const PlanarOutline> outlines, double tolerance,
                                    std::vector<std::array<int, 3>>& triangles);
