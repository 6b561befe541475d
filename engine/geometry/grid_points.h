#pragma once

// Exact answers about points in space: they lie on a grid of whole numbers, so that no test rounds.

#include <cmath>

#include "engine/geometry/real3.h"

// Coordinates are whole numbers that a double holds exactly: placed points stay below 2 to the
// 39th.
struct GridPoint {
    double x = 0, y = 0, z = 0;
};

inline GridPoint operator-(const GridPoint& a, const GridPoint& b) {
    return {a.x - b.x, a.y - b.y, a.z - b.z};
}

// A coordinate that no placed point reaches.
constexpr double beyondGrid = 1.0995e12;

// From lengths to steps of the grid. The scale is a power of two: floats of ordinary size keep
// their exact value, so what is flat stays flat.
struct RoundingGrid {
    double stepsPerUnit = 1;

    GridPoint Place(const Real3& p) const { return {Step(p.x), Step(p.y), Step(p.z)}; }

private:
    double Step(double coordinate) const { return std::nearbyint(coordinate * stepsPerUnit); }
};

// For coordinates up to this far from the origin.
RoundingGrid MakeRoundingGrid(double farthest);

// The sign of a . (b x c), -1, 0 or 1, for differences of points.
int SignOfVolume(const GridPoint& a, const GridPoint& b, const GridPoint& c);

// The sign of the first number of a x b that isn't 0; 0: the vectors are parallel.
int SignOfCross(const GridPoint& a, const GridPoint& b);
