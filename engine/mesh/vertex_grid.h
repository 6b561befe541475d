#pragma once

// Points by the cells of a regular grid over their box, for lookups by position.

#include "engine/mesh/item_groups.h"

struct PointGrid {
    Vec3 min, max;
    float cellSize = 0;         // the cells are cubes
    int nx = 1, ny = 1, nz = 1; // cells
    GroupedNumbers cells;       // cell (i, j, k) at i + nx * (j + ny * k)
};

// Cells are twice the radius wide, or wider where there would be more than 64 million.
void BuildPointGrid(PointGrid& grid, std::span<const Vec3> points, float radius);
