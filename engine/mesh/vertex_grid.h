#pragma once

// The vertices of an object by the cells of a regular grid over its box, for lookups by position.

#include "engine/mesh/item_groups.h"
#include "engine/mesh/object3d.h"

struct VertexGrid {
    int nx = 1, ny = 1, nz = 1; // cells, at most 64 on each axis
    Vec3 min, max, size;        // of the box, a little wider than the vertices
    GroupedNumbers cells;       // cell (i, j, k) at i + nx * (j + ny * k)
};

enum class VertexGridMode {
    WithBorders = 0, // cells of about four edges; vertices close to a border stand on both sides
    Finest = 666,    // 64 cells on the longest axis; every vertex stands in one cell
};

void BuildVertexGrid(VertexGrid& grid, const Object3D& object, VertexGridMode mode);

// The same for any points, in cubic cells of a given size.
struct PointGrid {
    Vec3 min, max;
    float cellSize = 0;
    int nx = 1, ny = 1, nz = 1;
    GroupedNumbers cells; // as above
};

// Cells are twice the radius wide, or wider where there would be more than 64 million.
void BuildPointGrid(PointGrid& grid, std::span<const Vec3> points, float radius);
