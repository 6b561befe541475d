#include "engine/shapes/clouds.h"

#include <algorithm>

#include "engine/mesh/normals.h"
#include "engine/mesh/transforms.h"
#include "engine/shapes/mesh_building.h"
#include "platform/basics/random_table.h"

namespace {

struct HeightGrid {
    int width;
    std::vector<uint8_t> cells;
    RandomCursor random;

    uint8_t& At(int x, int y) { return cells[x + size_t{1} * width * y]; }
};

// A height that a cell already has stays, but the returned one counts for the centre.
int RaiseCell(HeightGrid& grid, int x, int y, int extent, int mean) {
    constexpr float roughness = 5.5f;
    const int draw = NextTableRandom(grid.random) % extent - extent / 2;
    const float height = static_cast<float>(draw) * roughness + static_cast<float>(mean);
    const int value = static_cast<int>(std::clamp(height, 0.0f, 255.0f));
    uint8_t& cell = grid.At(x, y);
    cell = cell == 0 ? static_cast<uint8_t>(value) : cell;
    return value;
}

void MidpointDisplace(HeightGrid& grid, int x0, int y0, int x1, int y1) {
    const int extent = x1 - x0;
    if (extent <= 1) {
        return;
    }
    const int x = (x0 + x1) / 2, y = (y0 + y1) / 2;
    const int a = grid.At(x0, y0), b = grid.At(x1, y0), c = grid.At(x0, y1), d = grid.At(x1, y1);
    const int top = RaiseCell(grid, x, y0, extent, (a + b) / 2);
    const int bottom = RaiseCell(grid, x, y1, extent, (c + d) / 2);
    const int left = RaiseCell(grid, x0, y, extent, (a + c) / 2);
    const int right = RaiseCell(grid, x1, y, extent, (b + d) / 2);
    RaiseCell(grid, x, y, extent, (top + bottom + left + right) / 4);
    MidpointDisplace(grid, x0, y0, x, y);
    MidpointDisplace(grid, x, y0, x1, y);
    MidpointDisplace(grid, x0, y, x, y1);
    MidpointDisplace(grid, x, y, x1, y1);
}

void MirrorQuarter(HeightGrid& grid, int height) {
    for (int y = 0; y < height / 2; y++) {
        for (int x = 0; x < grid.width / 2; x++) {
            const uint8_t value = grid.At(x, y);
            grid.At(grid.width - 1 - x, y) = value;
            grid.At(x, height - 1 - y) = value;
            grid.At(grid.width - 1 - x, height - 1 - y) = value;
        }
    }
}

// 255 in the middle of the two heights, and 0 at and beyond them.
uint8_t RidgeHeight(int value, int low, int high) {
    constexpr int top = 255;
    const int middle = (low + high) / 2;
    if (value <= low || value >= high) {
        return 0;
    }
    return static_cast<uint8_t>(value < middle ? (value - low) * top / (middle - low)
                                               : top - (value - middle) * top / (high - middle));
}

bool IsSide(int length) {
    return length >= 2 && length <= maximumCloudSide;
}

} // namespace

std::vector<uint8_t> CloudHeights(const CloudOptions& options) {
    if (!IsSide(options.width) || !IsSide(options.height)) {
        return {};
    }
    HeightGrid grid = {options.width,
                       std::vector<uint8_t>(size_t{1} * options.width * options.height)};
    grid.random.position = static_cast<uint16_t>(std::max(options.seed, 0));
    MidpointDisplace(grid, 0, 0, options.width - 1, options.height - 1);
    if (options.isRepeatable) {
        MirrorQuarter(grid, options.height);
    }
    if (options.isFramed) {
        const int low = std::clamp(options.low, 0, 255), high = std::clamp(options.high, 0, 255);
        for (uint8_t& cell : grid.cells) {
            cell = RidgeHeight(cell, low, high);
        }
    }
    return std::move(grid.cells);
}

void CreateCloudMesh(Object3D& object, const CloudOptions& options) {
    constexpr float heightOfStep = -1.0f / 32; // y grows downwards
    const std::vector<uint8_t> heights = CloudHeights(options);
    const auto heightAt = [&](int x, int y) { return heights[x + size_t{1} * options.width * y]; };
    std::vector<std::array<int, 2>> cells;
    for (int x = 1; x < options.width && !heights.empty(); x++) {
        for (int y = 1; y < options.height; y++) {
            if (heightAt(x, y) + heightAt(x - 1, y) + heightAt(x, y - 1) + heightAt(x - 1, y - 1) !=
                0) {
                cells.push_back({x, y});
            }
        }
    }

    BeginMesh(object, 4 * static_cast<int>(cells.size()), 2 * static_cast<int>(cells.size()));
    const auto place = [&](int vertex, int x, int y) {
        SetPosition(object.vertices[vertex],
                    {static_cast<float>(x), heightOfStep * heightAt(x, y), static_cast<float>(y)});
    };
    for (int vertex = 0, face = 0; const auto& [x, y] : cells) {
        place(vertex, x - 1, y - 1);
        place(vertex + 1, x, y - 1);
        place(vertex + 2, x, y);
        place(vertex + 3, x - 1, y);
        SetFaceIndices(object.faces[face], vertex, vertex + 2, vertex + 1);
        SetFaceIndices(object.faces[face + 1], vertex, vertex + 3, vertex + 2);
        vertex += 4;
        face += 2;
    }
    Vec3 middle;
    CenterObjectOnBounds(object, middle);
    FinishMesh(object);
}
