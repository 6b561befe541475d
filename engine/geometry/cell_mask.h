#pragma once

// A coarse picture of where boxes lie, to leave out what can't meet any of them.

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <vector>

#include "engine/mesh/packed_mesh.h"
#include "platform/basics/convert.h"

// 64 cells along each axis of a region, one bit each. Any thread may add boxes.
class CellMask {
public:
    explicit CellMask(const PositionBox& region) : region(region), rows(side * side) {
        const auto scale = [](float size) { return size > 0 ? side / size : 0; };
        const Vec3 size = region.max - region.min;
        cellsPerUnit = {scale(size.x), scale(size.y), scale(size.z)};
    }

    void Add(const PositionBox& box) {
        const Reach reach = FindReach(box);
        for (int z = reach.fromZ; z <= reach.toZ; z++) {
            for (int y = reach.fromY; y <= reach.toY; y++) {
                std::atomic_ref<uint64_t>(rows[z * side + y])
                    .fetch_or(reach.cellsOfRow, std::memory_order_relaxed);
            }
        }
    }

    // Whether the box reaches a cell of another one. What lies outside the region meets none.
    bool Meets(const PositionBox& box) const {
        const Reach reach = FindReach(box);
        for (int z = reach.fromZ; z <= reach.toZ; z++) {
            for (int y = reach.fromY; y <= reach.toY; y++) {
                if ((rows[z * side + y] & reach.cellsOfRow) != 0) {
                    return true;
                }
            }
        }
        return false;
    }

private:
    static constexpr int side = 64;

    struct Reach {
        int fromY = 0, toY = -1, fromZ = 0, toZ = -1;
        uint64_t cellsOfRow = 0; // along x
    };

    Reach FindReach(const PositionBox& box) const {
        if (!BoxesOverlap(box.min, box.max, region.min, region.max)) {
            return {};
        }
        const auto cellAt = [](float offset, float cellsPerUnit) {
            return TruncateToRange(offset * cellsPerUnit, 0, side - 1); // 0 for no number
        };
        const Vec3 low = box.min - region.min, high = box.max - region.min;
        const int fromX = cellAt(low.x, cellsPerUnit.x);
        const int toX = std::max(fromX, cellAt(high.x, cellsPerUnit.x));
        return {cellAt(low.y, cellsPerUnit.y), cellAt(high.y, cellsPerUnit.y),
                cellAt(low.z, cellsPerUnit.z), cellAt(high.z, cellsPerUnit.z),
                ~uint64_t{0} >> (side - 1 - (toX - fromX)) << fromX};
    }

    PositionBox region;
    Vec3 cellsPerUnit;
    std::vector<uint64_t> rows;
};
