#include "engine/mesh/vertex_grid.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "platform/basics/convert.h"

void BuildPointGrid(PointGrid& grid, std::span<const Vec3> points, float radius) {
    constexpr double mostCells = 1 << 26;
    const PositionBox box = points.empty() ? PositionBox() : FindPositionBox(points);
    grid = {.min = box.min, .max = box.max, .cellSize = radius > 0 ? 2 * radius : 1, .cells = {}};
    const Vec3 size = box.max - box.min;
    const auto cellsAlong = [&](float length) {
        return std::isfinite(length) ? std::max(std::ceil(double{length} / grid.cellSize), 1.0) : 1;
    };
    while (cellsAlong(size.x) * cellsAlong(size.y) * cellsAlong(size.z) > mostCells) {
        grid.cellSize *= 2;
    }
    grid.nx = static_cast<int>(cellsAlong(size.x));
    grid.ny = static_cast<int>(cellsAlong(size.y));
    grid.nz = static_cast<int>(cellsAlong(size.z));

    const auto cellAt = [&](float offset, int count) {
        return std::clamp(TruncateToInt(offset / grid.cellSize), 0, count - 1);
    };
    std::vector<int> cellOf;
    for (const Vec3& point : points) {
        const Vec3 p = point - grid.min;
        cellOf.push_back(cellAt(p.x, grid.nx) +
                         grid.nx * (cellAt(p.y, grid.ny) + grid.ny * cellAt(p.z, grid.nz)));
    }
    grid.cells = GroupNumbers(cellOf, grid.nx * grid.ny * grid.nz);
}
