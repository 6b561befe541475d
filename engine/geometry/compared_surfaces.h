#pragma once

// Two surfaces on one grid, and exact answers about how they lie to each other.
//
// Surfaces that touch, or share a plane, have no clear line between them. So one of the two is
// moved a little along its normals before they are compared: what touches then either crosses
// cleanly or keeps clear.

#include <array>
#include <cassert>
#include <vector>

#include "engine/geometry/grid_points.h"
#include "engine/geometry/surface.h"

enum class MovedSurface { Surface, Cutter };

struct CrossingRules {
    MovedSurface moved = MovedSurface::Cutter;
    int direction = 1;    // along the normals, or -1: against them
    double distance = 0;  // how far it moves
    double tolerance = 0; // points closer than twice this are one; at least the distance
};

using GridFace = std::array<GridPoint, 3>;

// The places of a surface on the grid. One that moves has to be told first which are needed.
class GridSurface {
public:
    // Moves by this length along the normals; 0: stays.
    GridSurface(const Surface& surface, const RoundingGrid& grid, double moveLength);

    // One mark for each place of the surface.
    void Prepare(std::vector<char> wanted);

    GridPoint operator[](int place) const {
        assert(moveLength == 0 || isMoved[place] != 0);
        return moveLength == 0 ? grid.Place(Real3(surface.positions[place])) : moved[place];
    }
    GridFace Face(int face) const {
        const auto [a, b, c] = surface.faces[face];
        return {(*this)[a], (*this)[b], (*this)[c]};
    }

private:
    const Surface& surface;
    RoundingGrid grid;
    double moveLength;
    PackedArray<GridPoint> moved;
    std::vector<char> isMoved;
};

// Where they tie, the surface that moves counts as moved by one more step, which is immeasurably
// small: along x, much less along y, and much less again along z (a symbolic perturbation).
class ExactTests {
public:
    explicit ExactTests(MovedSurface moved) : cutterStep(moved == MovedSurface::Surface ? -1 : 1) {}

    // 1: the surface's point lies in front of the cutter's face, -1: behind it.
    int SideOfCutterFace(const GridPoint& point, const GridFace& cutterFace) const {
        return SideOfFace(point, cutterFace, -cutterStep);
    }
    int SideOfSurfaceFace(const GridPoint& cutterPoint, const GridFace& face) const {
        return SideOfFace(cutterPoint, face, cutterStep);
    }

    // Whether an edge that goes from one side of a plane to the other goes through the face there.
    bool PassesWithin(const GridPoint& a, const GridPoint& b, const GridFace& cutterFace) const {
        const int side = PassingSide(a, b, cutterFace[0], cutterFace[1]);
        return PassingSide(a, b, cutterFace[1], cutterFace[2]) == side &&
               PassingSide(a, b, cutterFace[2], cutterFace[0]) == side;
    }
    bool CutterPassesWithin(const GridPoint& cutterA, const GridPoint& cutterB,
                            const GridFace& face) const {
        const int side = PassingSide(face[0], face[1], cutterA, cutterB);
        return PassingSide(face[1], face[2], cutterA, cutterB) == side &&
               PassingSide(face[2], face[0], cutterA, cutterB) == side;
    }

    // 1: the way from a to b goes behind the cutter through this face, -1: it comes out, 0:
    // neither.
    int StepThrough(const GridPoint& a, const GridPoint& b, const GridFace& cutterFace) const {
        const int sideOfA = SideOfCutterFace(a, cutterFace);
        const bool passes =
            sideOfA != SideOfCutterFace(b, cutterFace) && PassesWithin(a, b, cutterFace);
        return passes ? sideOfA : 0;
    }

private:
    static int SideOfFace(const GridPoint& point, const GridFace& face, int pointStep) {
        const GridPoint side1 = face[1] - face[0], side2 = face[2] - face[0];
        const int side = SignOfVolume(point - face[0], side1, side2);
        return side != 0 ? side : pointStep * SignOfCross(side1, side2);
    }

    // On which side an edge of the surface passes an edge of the cutter.
    int PassingSide(const GridPoint& a, const GridPoint& b, const GridPoint& cutterA,
                    const GridPoint& cutterB) const {
        const int side = SignOfVolume(cutterA - a, b - a, cutterB - cutterA);
        return side != 0 ? side : cutterStep * SignOfCross(b - a, cutterB - cutterA);
    }

    int cutterStep; // 1: the cutter takes the small step, -1: the surface
};

struct ComparedSurfaces {
    ComparedSurfaces(const Surface& surface, const Surface& cutter, const CrossingRules& rules);

    const Surface &surface, &cutter;
    GridSurface surfaceGrid, cutterGrid;
    ExactTests tests;
    double tolerance;
    float margin; // faces that lie farther apart don't cross
};
