#include "engine/mesh/vertex_grid.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "platform/basics/convert.h"

namespace {

constexpr int maximumCells = 64; // on an axis

// Cells on the longest axis: about four mean edge lengths each.
int CellsForEdges(const Object3D& object, float diagonal) {
    double sum = 0;
    for (const ObjectFace& face : object.faces) {
        const auto [p0, p1, p2] = FaceCorners(object, face);
        sum += Vec3Length(p1 - p0) + Vec3Length(p2 - p0);
    }
    const double meanLength = sum / (2.0 * FaceCount(object));
    return meanLength > 0 ? TruncateToRange(diagonal / meanLength * 0.25, 1, maximumCells)
                          : maximumCells;
}

} // namespace

void BuildVertexGrid(VertexGrid& grid, const Object3D& object, VertexGridMode mode) {
    grid = VertexGrid();
    const PackedArray<Vec3> positions = PackPositions(object);
    if (!positions.empty()) {
        const PositionBox box = FindPositionBox(positions);
        grid.min = box.min;
        grid.max = box.max;
    }
    const Vec3 margin = {COARSE_EPSILON, COARSE_EPSILON, COARSE_EPSILON};
    grid.min -= margin;
    grid.max += margin;
    grid.size = grid.max - grid.min;

    const int longestCells = mode == VertexGridMode::Finest || object.faces.empty()
                                 ? maximumCells
                                 : CellsForEdges(object, Vec3Length(grid.size));
    const float longest = std::max({grid.size.x, grid.size.y, grid.size.z});
    const auto cellsAlong = [&](float extent) {
        return TruncateToRange(extent * longestCells / longest, 1, maximumCells);
    };
    grid.nx = cellsAlong(grid.size.x);
    grid.ny = cellsAlong(grid.size.y);
    grid.nz = cellsAlong(grid.size.z);

    // Where the vertices stand, in their order.
    std::vector<int> cells, vertices;
    for (int i = 0; i < VertexCount(object); i++) {
        const Vec3 offset = positions[i] - grid.min;
        const std::array<float, 3> at = {(grid.nx - 1) * offset.x / grid.size.x,
                                         (grid.ny - 1) * offset.y / grid.size.y,
                                         (grid.nz - 1) * offset.z / grid.size.z};
        const std::array<int, 3> counts = {grid.nx, grid.ny, grid.nz};
        const std::array<int, 3> steps = {1, grid.nx, grid.nx * grid.ny};
        std::array<int, 3> cell;
        int number = 0;
        for (int axis = 0; axis < 3; axis++) {
            cell[axis] = TruncateToRange(at[axis], 0, counts[axis] - 1);
            number += cell[axis] * steps[axis];
        }
        cells.push_back(number);
        vertices.push_back(i);
        if (mode != VertexGridMode::WithBorders) {
            continue;
        }
        for (int axis = 0; axis < 3; axis++) {
            const float inCell = at[axis] - static_cast<float>(cell[axis]);
            if (inCell < 0.05f && cell[axis] > 0) {
                cells.push_back(number - steps[axis]);
                vertices.push_back(i);
            }
            if (inCell > 0.95f && cell[axis] < counts[axis] - 1) {
                cells.push_back(number + steps[axis]);
                vertices.push_back(i);
            }
        }
    }
    grid.cells = GroupItems(cells, grid.nx * grid.ny * grid.nz, [&](int i) { return vertices[i]; });
}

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
