#pragma once

// Which points of a grid a light reaches. Where no border of a shadow runs, whole parts of the grid
// are answered at once.

#include <cstdint>
#include <vector>

#include "engine/geometry/bsp_solid.h"

// Counts from the origin of the light's volumes.
struct SampleGrid {
    Vec3 origin;
    Vec3 columnStep, rowStep;
    int columns = 0, rows = 0;

    Vec3 PointAt(int column, int row) const {
        return origin + columnStep * static_cast<float>(column) + rowStep * static_cast<float>(row);
    }
};

// Row by row 1 for each point that lies outside the volumes, else 0: what IsPointOutsideBspVolumes
// says of it.
void FindLitSamples(const BspSolid& solid, const SampleGrid& grid, std::vector<uint8_t>& lit);
