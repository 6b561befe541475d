#pragma once

// Where a surface and a closed one, the cutter, run through each other, and which parts of the
// surface lie behind the cutter: on the side that its normals point away from.
//
// What only touches is told by moving one of the two a little. The points of the result lie where
// the unmoved surfaces meet.
//
// All answers are exact, so the pieces on both sides of the line always fit. Whoever asks for the
// same two surfaces in exchanged roles, and moves the same one the same way, gets the same points.

#include <span>
#include <vector>

#include "engine/geometry/compared_surfaces.h"
#include "platform/jobs/jobs.h"

// A stretch of the crossing line on a face of the surface. What lies behind the cutter is to its
// left, as seen from the tip of the face's normal.
struct CrossingSeam {
    int face = 0;
    int from = 0, to = 0; // points
};

// A point on an edge of the surface, which runs from place a to place b, a < b.
struct EdgePoint {
    int a = 0, b = 0;
    double along = 0; // order on the edge
    int point = 0;
    int step = 0; // 1: the edge goes behind the cutter here, -1: it comes out, 0: neither
};

// Those of one edge, from a list that is sorted by edge.
std::span<const EdgePoint> PointsOnEdge(const std::vector<EdgePoint>& sorted, int a, int b);

struct SurfaceCrossing {
    std::vector<Vec3> points;
    std::vector<CrossingSeam> seams;   // by face
    std::vector<EdgePoint> edgePoints; // by edge, in the order from a to b

    // Places that became one with a point, by place.
    struct PlacePoint {
        int place, point;
    };
    std::vector<PlacePoint> placePoints;

    // For each place of the surface how often it lies behind the cutter. 0 or 1, but for cutters
    // that run through themselves.
    PackedArray<int> behind;
};

// Empty when the operation was cancelled.
SurfaceCrossing FindCrossing(const Surface& surface, const Surface& cutter,
                             const CrossingRules& rules, JobControl* control = nullptr);
