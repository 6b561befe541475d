#pragma once

// Evenly spaced points of a surface or a cloud: the mean of what falls into each cell of a grid.
// Where the two sides of something thin pass through a cell, each has a point. Only the cells that
// hold something take memory.

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "engine/math/vectors.h"
#include "platform/basics/number_table.h"
#include "platform/jobs/jobs.h"

// Cells from -1 to 2,000,000 on each axis; keys are ordered by x, then y, then z.
using Cell = std::array<int, 3>;
constexpr int mostCells = 2'000'000; // on an axis
inline uint64_t CellKey(const Cell& cell) {
    constexpr int bits = 21;
    const auto part = [&](int axis) { return static_cast<uint64_t>(cell[axis] + 1); };
    return part(0) << (2 * bits) | part(1) << bits | part(2);
}

struct SurfacePoint {
    Vec3 position, normal;
    Vec4 colour = {1, 1, 1, 1};
    Vec2 map;
};

// A sample counts as much as its weight says.
struct SurfaceSample {
    SurfacePoint point;
    float weight = 1;
};

struct CellGrid {
    Vec3 min;
    float cellSize = 1;

    Cell CellOf(const Vec3& point) const;
    Vec3 MiddleOf(const Cell& cell) const;
};

struct CellPoints {
    CellGrid grid;
    std::vector<SurfacePoint> points; // in the order of their cells
    std::vector<Cell> cells;          // of the points
    std::vector<int> counts;          // samples of each
    NumberTable firstOfCell;

    // Calls visit(number) for the points of a cell.
    template <typename Visit>
    void ForEachIn(const Cell& cell, const Visit& visit) const {
        const int first = firstOfCell.Find(CellKey(cell));
        for (size_t i = first; first >= 0 && i < cells.size() && cells[i] == cell; i++) {
            visit(static_cast<int>(i));
        }
    }
};

// After their cells have changed: puts the points into the order of these, and finds them anew.
void SortByCells(CellPoints& points);

class CellSampler {
public:
    CellSampler(const CellGrid& grid, size_t expected) : grid(grid), sumOfCell(expected) {}
    // The colour of a cell is that of its first sample.
    void Add(const SurfaceSample& sample);
    CellPoints Points() const;

private:
    struct Sum {
        Cell cell;
        SurfacePoint first;
        Vec3 position, normal;
        Vec2 map;
        float weight = 0;
        int count = 0;
        int otherSide = -1; // sum of the samples that look the other way
    };
    Sum& SumFor(const SurfacePoint& point);

    CellGrid grid;
    NumberTable sumOfCell;
    std::vector<Sum> sums;
};

// A steep part of the surface, or a noisy one, passes through several cells that lie behind each
// other, which gives points close together. Joins those along the axis that their normals follow
// most.
CellPoints JoinStackedCells(const CellPoints& points);
