#include "engine/scene/baking/shadow_samples.h"

#include <algorithm>
#include <array>
#include <span>

namespace {

constexpr float planeMargin = 0.001f; // closer points may fall on either side by rounding
constexpr int smallestBlock = 4;      // samples a side; these are asked one by one

struct Block {
    int column, row, columns, rows;
};

enum class BlockPlace { Outside, Inside, Mixed };

// Where all that lies between the corners stands in the part of a volume from this node on. Mixed
// may also mean that this is hard to tell.
BlockPlace FindPlaceOfBlock(const BspVolume& volume, int node, const std::array<Vec3, 4>& corners) {
    while (node >= 0) {
        const PartitionNode& plane = volume[node];
        float low = std::numeric_limits<float>::max(), high = -low;
        for (const Vec3& corner : corners) {
            const float distance = Vec3Dot(plane.normal, corner) + plane.distance;
            low = std::min(low, distance);
            high = std::max(high, distance);
        }
        if (low > planeMargin) {
            node = plane.front;
        } else if (high < -planeMargin) {
            node = plane.back;
        } else {
            const BlockPlace front = FindPlaceOfBlock(volume, plane.front, corners);
            return front == FindPlaceOfBlock(volume, plane.back, corners) ? front
                                                                          : BlockPlace::Mixed;
        }
    }
    return node == insideLeaf ? BlockPlace::Inside : BlockPlace::Outside;
}

struct Sampling {
    const BspSolid& solid;
    const SampleGrid& grid;
    std::vector<uint8_t>& lit;
    std::vector<int> volumes; // that may reach the block at work stand at the end
};

void SampleBlock(Sampling& sampling, const Block& block, size_t firstVolume) {
    const SampleGrid& grid = sampling.grid;
    const int lastColumn = block.column + block.columns - 1;
    const int lastRow = block.row + block.rows - 1;
    const std::array<Vec3, 4> corners = {
        grid.PointAt(block.column, block.row), grid.PointAt(lastColumn, block.row),
        grid.PointAt(block.column, lastRow), grid.PointAt(lastColumn, lastRow)};

    // The volumes whose border may cross the block.
    std::vector<int>& volumes = sampling.volumes;
    const size_t first = volumes.size();
    bool isShaded = false;
    for (size_t i = firstVolume; i < first && !isShaded; i++) {
        const BspVolume& volume = sampling.solid.volumes[volumes[i]];
        const int root = volume.empty() ? outsideLeaf : 0;
        const BlockPlace place = FindPlaceOfBlock(volume, root, corners);
        isShaded = place == BlockPlace::Inside;
        if (place == BlockPlace::Mixed) {
            volumes.push_back(volumes[i]);
        }
    }

    const auto isLit = [&](int column, int row) {
        const Vec3 point = grid.PointAt(column, row);
        return std::none_of(volumes.begin() + first, volumes.end(), [&](int volume) {
            return IsInsidePartition(sampling.solid.volumes[volume], point, -TINY_EPSILON);
        });
    };
    if (isShaded || volumes.size() == first ||
        std::max(block.columns, block.rows) <= smallestBlock) {
        const bool isWhole = isShaded || volumes.size() == first;
        for (int row = block.row; row <= lastRow; row++) {
            for (int column = block.column; column <= lastColumn; column++) {
                sampling.lit[row * grid.columns + column] =
                    isWhole ? !isShaded : isLit(column, row);
            }
        }
    } else {
        const int columns = (block.columns + 1) / 2, rows = (block.rows + 1) / 2;
        for (const int row : {0, rows}) {
            for (const int column : {0, columns}) {
                const Block quarter = {block.column + column, block.row + row,
                                       column == 0 ? columns : block.columns - columns,
                                       row == 0 ? rows : block.rows - rows};
                if (quarter.columns > 0 && quarter.rows > 0) {
                    SampleBlock(sampling, quarter, first);
                }
            }
        }
    }
    volumes.resize(first);
}

} // namespace

void FindLitSamples(const BspSolid& solid, const SampleGrid& grid, std::vector<uint8_t>& lit) {
    lit.assign(size_t{1} * grid.columns * grid.rows, 1);
    if (lit.empty()) {
        return;
    }
    const std::array<Vec3, 4> corners = {grid.origin, grid.PointAt(grid.columns - 1, 0),
                                         grid.PointAt(0, grid.rows - 1),
                                         grid.PointAt(grid.columns - 1, grid.rows - 1)};
    Sampling sampling = {solid, grid, lit, FindBspVolumesNear(solid, corners)};
    SampleBlock(sampling, {0, 0, grid.columns, grid.rows}, 0);
}
