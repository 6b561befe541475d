#include "engine/modeller/mapping/region_atlas.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <vector>

#include "engine/mesh/lightmap_tiles.h"
#include "engine/mesh/object3d.h"
#include "engine/modeller/mapping/region_mapping.h"

namespace {

// A square block of cells.
struct Block {
    int column = 0, row = 0;
    int size = 1; // 1, 2 or 4 cells
};

// The map as a square of cells, with a block for each region, by its number; the first is unused.
struct AtlasLayout {
    int side = 0;
    float margin = 0; // at least, around each region
    std::vector<Block> blocks;
};

class CellGrid {
public:
    explicit CellGrid(int side) : side(side), isUsed(static_cast<size_t>(side) * side) {}

    // Takes the first free block of this size, row by row; its place is a multiple of the size.
    // False: there is none.
    bool Take(Block& block) {
        const int places = side / block.size;
        for (int& next = nextPlace[block.size]; next < places * places; next++) {
            block.column = next % places * block.size;
            block.row = next / places * block.size;
            if (IsFree(block)) {
                Use(block);
                return true;
            }
        }
        return false;
    }

private:
    bool IsFree(const Block& block) const {
        for (int row = block.row; row < block.row + block.size; row++) {
            const auto first = isUsed.begin() + static_cast<size_t>(row) * side + block.column;
            if (std::find(first, first + block.size, 1) != first + block.size) {
                return false;
            }
        }
        return true;
    }

    void Use(const Block& block) {
        for (int row = block.row; row < block.row + block.size; row++) {
            std::fill_n(isUsed.begin() + static_cast<size_t>(row) * side + block.column, block.size,
                        1);
        }
    }

    int side;
    std::vector<uint8_t> isUsed;
    std::array<int, 5> nextPlace = {}; // by block size: no place before it is free
};

// Takes the blocks in their order. When they don't fit, the largest go first, in a larger square if
// need be.
void PlaceBlocks(AtlasLayout& layout) {
    std::vector<int> order(layout.blocks.size() - 1);
    std::iota(order.begin(), order.end(), 1);
    const auto takeAll = [&] {
        CellGrid grid(layout.side);
        return std::all_of(order.begin(), order.end(),
                           [&](int region) { return grid.Take(layout.blocks[region]); });
    };
    if (takeAll()) {
        return;
    }
    std::stable_sort(order.begin(), order.end(),
                     [&](int a, int b) { return layout.blocks[a].size > layout.blocks[b].size; });
    while (!takeAll()) {
        layout.side += 2;
    }
}

// The smallest square with more cells than these.
int SideFor(int64_t cells) {
    return 1 + static_cast<int>(std::sqrt(static_cast<double>(cells)));
}

// Flat regions in three sizes.
AtlasLayout LayOutBySize(const std::vector<RegionFrame>& frames) {
    std::vector<float> sizes;
    double sum = 0;
    for (const RegionFrame& frame : frames) {
        sizes.push_back(0.5f * Vec3Length(frame.vEnd - frame.origin) +
                        0.5f * Vec3Length(frame.uEnd - frame.origin));
        sum += sizes.back();
    }
    const auto regionCount = static_cast<double>(frames.size() - 1);
    // Regions of one size differ by rounding errors.
    const auto mean = static_cast<float>(regionCount > 0 ? 1.0001 * sum / regionCount : 0);

    AtlasLayout layout;
    int64_t cells = 0;
    for (const float size : sizes) {
        const int blockSize = size > 2 * mean ? 4 : size > mean ? 2 : 1;
        layout.blocks.push_back({.size = blockSize});
        cells += blockSize * blockSize;
    }
    cells--; // of the unused first one
    layout.side = SideFor(cells);
    layout.side += layout.side % 2;
    PlaceBlocks(layout);
    return layout;
}

AtlasLayout LayOutEqually(size_t frameCount) {
    AtlasLayout layout;
    layout.side = SideFor(static_cast<int64_t>(frameCount) - 1);
    layout.blocks.resize(frameCount);
    PlaceBlocks(layout);
    return layout;
}

// The rectangle of a region on the map: its block without the margin.
struct MapSquare {
    float u = 0, v = 0, size = 0;
};

MapSquare SquareOf(const AtlasLayout& layout, int region) {
    const Block& block = layout.blocks[region];
    const float cell = 1 / static_cast<float>(layout.side);
    const float size = cell * static_cast<float>(block.size);
    const float halfTexel = 0.5f * size / static_cast<float>(std::max(lightmapTileSize, 1));
    const float margin = std::clamp(layout.margin, halfTexel, std::max(halfTexel, size / 4));
    return {cell * static_cast<float>(block.column) + margin,
            cell * static_cast<float>(block.row) + margin, size - 2 * margin};
}

// Writes the map, whose regions the faces' tags tell, and clears what operations leave.
void MapToLayout(Object3D& object, const std::vector<Vec2>& coordinates,
                 const AtlasLayout& layout) {
    for (ObjectFace& face : object.faces) {
        const MapSquare square = SquareOf(layout, face.tag);
        for (int corner = 0; corner < 3; corner++) {
            const int vertex = Corner(face, corner);
            object.vertices[vertex].u = square.u + square.size * coordinates[vertex].x;
            object.vertices[vertex].v = square.v + square.size * coordinates[vertex].y;
        }
        face.tag = 0;
        face.mark = 0;
    }
    for (ObjectVertex& vertex : object.vertices) {
        vertex.tag = 0;
        vertex.keyFlag = 0;
    }
    object.changed = true;
}

void PaintSquare(ImageBuffer& picture, const MapSquare& square,
                 const std::array<uint8_t, 4>& colour) {
    const auto pixelAt = [&](float place) {
        return static_cast<int>(place * static_cast<float>(picture.width));
    };
    for (int y = pixelAt(square.v); y < pixelAt(square.v + square.size); y++) {
        for (int x = pixelAt(square.u); x < pixelAt(square.u + square.size); x++) {
            std::copy(colour.begin(), colour.end(),
                      &picture.pixels[(static_cast<size_t>(y) * picture.width + x) * 4]);
        }
    }
}

} // namespace

void MapRegionsToAtlas(Object3D& object, float margin) {
    const RegionFrames regions = BuildPlanarRegionFrames(object);
    AtlasLayout layout = LayOutBySize(regions.frames);
    layout.margin = margin;
    MapToLayout(object, regions.coordinates, layout);
}

ImageBuffer MapSmoothRegionsToAtlas(Object3D& object, RandomGenerator& random) {
    constexpr int pictureSize = 2048;
    const RegionFrames regions = BuildSmoothRegionFrames(object);
    const AtlasLayout layout = LayOutEqually(regions.frames.size());
    MapToLayout(object, regions.coordinates, layout);

    ImageBuffer picture;
    if (!CreateImage(picture, pictureSize, pictureSize)) {
        return {};
    }
    std::fill(picture.pixels.begin(), picture.pixels.end(), 255);
    for (int region = 1; region < static_cast<int>(layout.blocks.size()); region++) {
        std::array<uint8_t, 4> colour = {0, 0, 0, 255};
        for (int channel = 0; channel < 3; channel++) {
            colour[channel] = static_cast<uint8_t>(NextRandom(random) % 8 * 32);
        }
        PaintSquare(picture, SquareOf(layout, region), colour);
    }
    return picture;
}
