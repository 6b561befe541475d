#include "engine/modeller/mapping/region_atlas.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <optional>
#include <vector>

#include "engine/mesh/lightmap_tiles.h"
#include "engine/mesh/object3d.h"
#include "engine/modeller/mapping/region_mapping.h"
#include "engine/modeller/mapping/texture_atlas.h"

namespace {

// A square block of cells.
struct Block {
    int column = 0, row = 0;
    int size = 1; // 1, 2 or 4 cells
};

// The map as a square of cells, with a block for each region, by its number; the first is unused.
struct BlockLayout {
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
void PlaceBlocks(BlockLayout& layout) {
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
BlockLayout LayOutBySize(const std::vector<RegionFrame>& frames) {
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

    BlockLayout layout;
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

BlockLayout LayOutEqually(size_t frameCount) {
    BlockLayout layout;
    layout.side = SideFor(static_cast<int64_t>(frameCount) - 1);
    layout.blocks.resize(frameCount);
    PlaceBlocks(layout);
    return layout;
}

// The rectangle of a region on the map: its block without the margin.
struct MapSquare {
    float u = 0, v = 0, size = 0;
};

MapSquare SquareOf(const BlockLayout& layout, int region) {
    const Block& block = layout.blocks[region];
    const float cell = 1 / static_cast<float>(layout.side);
    const float size = cell * static_cast<float>(block.size);
    const float halfTexel = 0.5f * size / static_cast<float>(std::max(lightmapTileSize, 1));
    const float margin = std::clamp(layout.margin, halfTexel, std::max(halfTexel, size / 4));
    return {cell * static_cast<float>(block.column) + margin,
            cell * static_cast<float>(block.row) + margin, size - 2 * margin};
}

// ---- Regions of any proportions

Vec2 SizeOf(const RegionFrame& frame) {
    return {Vec3Length(frame.uEnd - frame.origin), Vec3Length(frame.vEnd - frame.origin)};
}

bool IsSquare(const RegionFrame& frame) {
    constexpr float rounding = 0.01f;
    const Vec2 size = SizeOf(frame);
    return std::fabs(size.x - size.y) <= rounding * std::max(size.x, size.y);
}

// A square in which all have the same scale. Nothing: they are too many.
std::optional<AtlasLayout> PackRegions(const std::vector<RegionFrame>& frames, float margin) {
    constexpr int side = 1024; // texels
    constexpr int mostTries = 16;
    constexpr double smaller = 0.95;
    const int border = std::max(1, static_cast<int>(std::ceil(margin * side)));
    // With a scale s the regions and their borders cover areas * s * s + edges * s + corners.
    double areas = 0, edges = 0, corners = 0, longest = 0;
    for (size_t i = 1; i < frames.size(); i++) {
        const Vec2 size = SizeOf(frames[i]);
        areas += size.x * size.y;
        edges += 2 * border * (size.x + size.y);
        corners += 4 * border * border;
        longest = std::max<double>({longest, size.x, size.y});
    }
    const double free = double{side} * side - corners;
    if (!(free > 0) || !(edges > 0) || !std::isfinite(areas + edges)) {
        return std::nullopt;
    }
    double scale = std::min(2 * free / (edges + std::sqrt(edges * edges + 4 * areas * free)),
                            (side - 2 * border) / longest);
    for (int i = 0; i < mostTries; i++, scale *= smaller) {
        const auto texels = [&](float length) {
            return std::max(1, static_cast<int>(std::min(length * scale, double{side}) + 0.5));
        };
        std::vector<PictureSize> sizes;
        for (size_t region = 1; region < frames.size(); region++) {
            const Vec2 size = SizeOf(frames[region]);
            sizes.push_back({texels(size.x), texels(size.y)});
        }
        if (auto layout =
                PackRectangles(sizes, {.border = border, .alignment = side, .maximumSide = side})) {
            return layout;
        }
    }
    return std::nullopt;
}

// ---- The map

// Writes it with placeOf(region, coordinates in its frame), and clears what operations leave. The
// faces' tags tell their regions.
template <typename PlaceOf>
void MapToPlaces(Object3D& object, const std::vector<Vec2>& coordinates, PlaceOf placeOf) {
    for (ObjectFace& face : object.faces) {
        for (int corner = 0; corner < 3; corner++) {
            const int vertex = Corner(face, corner);
            const Vec2 place = placeOf(face.tag, coordinates[vertex]);
            object.vertices[vertex].u = place.x;
            object.vertices[vertex].v = place.y;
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

void MapToBlocks(Object3D& object, const std::vector<Vec2>& coordinates,
                 const BlockLayout& layout) {
    MapToPlaces(object, coordinates, [&](int region, Vec2 place) {
        const MapSquare square = SquareOf(layout, region);
        return Vec2{square.u, square.v} + place * square.size;
    });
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
    if (!std::all_of(regions.frames.begin() + 1, regions.frames.end(), IsSquare)) {
        if (const std::optional<AtlasLayout> packed = PackRegions(regions.frames, margin)) {
            MapToPlaces(object, regions.coordinates, [&](int region, Vec2 place) {
                return MapInAtlas(*packed, region - 1, place);
            });
            return;
        }
    }
    BlockLayout layout = LayOutBySize(regions.frames);
    layout.margin = margin;
    MapToBlocks(object, regions.coordinates, layout);
}

ImageBuffer MapSmoothRegionsToAtlas(Object3D& object, RandomGenerator& random) {
    constexpr int pictureSize = 2048;
    const RegionFrames regions = BuildSmoothRegionFrames(object);
    const BlockLayout layout = LayOutEqually(regions.frames.size());
    MapToBlocks(object, regions.coordinates, layout);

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
