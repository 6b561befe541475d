#pragma once

// Finds the items that may lie over or under a point, in a time that grows only with their number
// near it. Several times as quick as a BoxTree, which also answers for boxes and heights.

#include <cstdint>
#include <span>
#include <vector>

#include "engine/mesh/packed_mesh.h"
#include "platform/basics/convert.h"

// A hierarchical hash grid: each item is listed in the cells that its box covers, seen from above,
// on the level whose cells fit its size. A level has no edge: cells far apart share a list.
struct FootprintGrid {
    struct Level {
        double cellsPerUnit = 1;
        uint32_t rowLength = 0;
        uint32_t listMask = 0;  // the number of lists, a power of two, less one
        std::vector<int> first; // of each list in items, and the end of the last one
        std::vector<int> items;

        uint32_t CellAt(float place) const {
            constexpr int middle = 1 << 29;
            return TruncateToRange(place * cellsPerUnit + middle, 0, 2 * middle);
        }
        uint32_t ListOf(uint32_t column, uint32_t row) const {
            return (column + row * rowLength) & listMask;
        }
        std::span<const int> ItemsOver(const Vec3& point) const {
            const uint32_t list = ListOf(CellAt(point.x), CellAt(point.z));
            return {items.data() + first[list], items.data() + first[list + 1]};
        }
    };
    std::vector<Level> levels;
    bool hasCrowds = false; // see IsCrowdedAt
};

// Items whose box ends before it begins are left out.
FootprintGrid BuildFootprintGrid(std::span<const PositionBox> boxes);

// Whether so many items are listed for the point that a BoxTree is quicker: where they stand on
// each other, or are long and lie side by side.
bool IsCrowdedAt(const FootprintGrid& grid, const Vec3& point);

// Calls use(item) once for each item whose box has the point's x and z, and for some others.
template <typename Use>
void ForEachItemOver(const FootprintGrid& grid, const Vec3& point, Use use) {
    for (const FootprintGrid::Level& level : grid.levels) {
        for (const int item : level.ItemsOver(point)) {
            use(item);
        }
    }
}
