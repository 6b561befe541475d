#include "engine/runtime/collisions/quarter_grid.h"

#include <algorithm>

namespace {

// A place between two neighbouring heights.
struct CellPlace {
    int cell = 0;
    float within = 0; // 0 to 1
};

// These two numbers are not exact thirds; finished games count on the heights that they give.
constexpr float cellSize = 0.333f, cellsPerSize = 3.003003f;

CellPlace FindCell(float offset, float size, float easing) {
    const float share = offset / size; // 0 / 0 stands for the start
    const int cell = share >= 2 * cellSize ? 2 : share >= cellSize ? 1 : 0;
    const float within = (share - cellSize * static_cast<float>(cell)) * cellsPerSize;
    const float clamped = within > 0 ? std::min(within, 1.0f) : 0;
    constexpr float fullTurn = 6.2831853f;
    return {cell, easing != 0 ? clamped - easing * FastSin(fullTurn * clamped) : clamped};
}

} // namespace

float QuarterHeight(const QuarterGrid& grid, const Vec3& position, const Vec3& corner,
                    const Vec3& size, float easing) {
    const CellPlace row = FindCell(position.z - corner.z, size.z, easing);
    const CellPlace column = FindCell(position.x - corner.x, size.x, easing);
    const auto heightIn = [&](int c) {
        const float first = grid.quarterHeights[row.cell][c];
        return first + row.within * (grid.quarterHeights[row.cell + 1][c] - first);
    };
    const float left = heightIn(column.cell);
    return left + column.within * (heightIn(column.cell + 1) - left);
}
