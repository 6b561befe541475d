#include "engine/geometry/footprint_grid.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <numeric>

namespace {

// Each level takes items up to four times the size of those before. The last one has a single list,
// for what is as good as endless.
constexpr int levelCount = 16;
constexpr float smallestSize = 1.0f / 256; // smaller items count as this
constexpr double cellsPerItem = 2;         // along its longer side, on average
constexpr size_t listsPerItem = 4;
constexpr size_t fewestLists = 128; // then no two cells of an item share a list
constexpr int crowdSize = 128;      // items in a list

float SizeOf(const PositionBox& box) {
    return std::max({smallestSize, box.max.x - box.min.x, box.max.z - box.min.z});
}

int LevelOf(const PositionBox& box) {
    return std::min(std::ilogb(SizeOf(box) / smallestSize) / 2, levelCount - 1);
}

FootprintGrid::Level BuildLevel(std::span<const PositionBox> boxes, std::span<const int> items,
                                int number) {
    FootprintGrid::Level level;
    if (number == levelCount - 1) {
        level.first = {0, static_cast<int>(items.size())};
        level.items.assign(items.begin(), items.end());
        return level;
    }
    const size_t listCount = std::bit_ceil(std::max(listsPerItem * items.size(), fewestLists));
    double sizeSum = 0;
    for (const int item : items) {
        sizeSum += SizeOf(boxes[item]);
    }
    level.cellsPerUnit = cellsPerItem * static_cast<double>(items.size()) / sizeSum;
    level.rowLength = static_cast<uint32_t>(std::sqrt(listCount)) | 1; // odd: a column uses all
    level.listMask = static_cast<uint32_t>(listCount - 1);

    const auto forEachEntry = [&](auto use) {
        for (const int item : items) {
            const PositionBox& box = boxes[item];
            const uint32_t left = level.CellAt(box.min.x), right = level.CellAt(box.max.x);
            for (uint32_t row = level.CellAt(box.min.z); row <= level.CellAt(box.max.z); row++) {
                for (uint32_t column = left; column <= right; column++) {
                    use(level.ListOf(column, row), item);
                }
            }
        }
    };
    // Each list is filled from its end.
    level.first.resize(listCount + 1);
    forEachEntry([&](uint32_t list, int) { level.first[list]++; });
    std::partial_sum(level.first.begin(), level.first.end(), level.first.begin());
    level.items.resize(level.first.back());
    forEachEntry([&](uint32_t list, int item) { level.items[--level.first[list]] = item; });
    return level;
}

bool HasCrowds(const FootprintGrid::Level& level) {
    const auto isCrowd = [](int begin, int end) { return end - begin >= crowdSize; };
    return std::ranges::adjacent_find(level.first, isCrowd) != level.first.end();
}

} // namespace

FootprintGrid BuildFootprintGrid(std::span<const PositionBox> boxes) {
    std::array<std::vector<int>, levelCount> itemsOfLevel;
    for (int i = 0; i < static_cast<int>(boxes.size()); i++) {
        const PositionBox& box = boxes[i];
        if (box.min.x <= box.max.x && box.min.z <= box.max.z) {
            itemsOfLevel[LevelOf(box)].push_back(i);
        }
    }
    FootprintGrid grid;
    for (int level = 0; level < levelCount; level++) {
        if (!itemsOfLevel[level].empty()) {
            grid.levels.push_back(BuildLevel(boxes, itemsOfLevel[level], level));
        }
    }
    grid.hasCrowds = std::ranges::any_of(grid.levels, HasCrowds);
    return grid;
}

bool IsCrowdedAt(const FootprintGrid& grid, const Vec3& point) {
    return grid.hasCrowds &&
           std::ranges::any_of(grid.levels, [&](const FootprintGrid::Level& level) {
               return level.ItemsOver(point).size() >= crowdSize;
           });
}
