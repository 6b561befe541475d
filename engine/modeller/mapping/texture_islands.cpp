#include "engine/modeller/mapping/texture_islands.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <cmath>
#include <limits>
#include <map>

#include "engine/mesh/corner_maps.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/object3d.h"
#include "engine/modeller/mapping/chart_texels.h"
#include "platform/jobs/jobs.h"

namespace {

constexpr int margin = 4;   // texels around an island
constexpr int cellSize = 8; // of the grid in which islands are told apart

// A texture with all repeats that faces reach.
struct Sheet {
    const ImageBuffer* picture = nullptr;
    TexelMask mask;
    std::vector<int> faces;
};

MapTriangle OnSheet(const ObjectFace& face, const Sheet& sheet) {
    const float u = static_cast<float>(sheet.picture->width) / static_cast<float>(sheet.mask.width);
    const float v =
        static_cast<float>(sheet.picture->height) / static_cast<float>(sheet.mask.height);
    MapTriangle map = face.map;
    for (Vec2& corner : map) {
        corner = {corner.x * u, corner.y * v};
    }
    return map;
}

void FillRows(TexelMask& mask) {
    for (int y = 0; y < mask.height; y++) {
        const auto row = mask.texels.begin() + static_cast<ptrdiff_t>(y) * mask.width;
        const auto end = row + mask.width;
        const auto first = std::find(row, end, 255);
        auto last = end;
        while (last != first && last[-1] != 255) {
            --last;
        }
        std::fill(first, last, 255);
    }
}

struct CellGrid {
    int columns = 0, rows = 0;
    std::vector<int> islands; // of each cell, from 1; 0: nothing is there
    int islandCount = 0;
};

// Cells that touch at a side belong together.
CellGrid FindIslandCells(const TexelMask& mask) {
    CellGrid grid = {
        (mask.width + cellSize - 1) / cellSize, (mask.height + cellSize - 1) / cellSize, {}};
    constexpr int open = -1;
    grid.islands.resize(static_cast<size_t>(grid.columns) * grid.rows);
    for (int y = 0; y < mask.height; y++) {
        for (int x = 0; x < mask.width; x++) {
            if (mask.texels[static_cast<size_t>(y) * mask.width + x] != 0) {
                grid.islands[y / cellSize * grid.columns + x / cellSize] = open;
            }
        }
    }
    std::vector<int> reached;
    for (int seed = 0; seed < static_cast<int>(grid.islands.size()); seed++) {
        if (grid.islands[seed] != open) {
            continue;
        }
        grid.islandCount++;
        const auto reach = [&](int cell, bool isInside) {
            if (isInside && grid.islands[cell] == open) {
                grid.islands[cell] = grid.islandCount;
                reached.push_back(cell);
            }
        };
        reach(seed, true);
        while (!reached.empty()) {
            const int cell = reached.back(), column = cell % grid.columns;
            reached.pop_back();
            reach(cell - 1, column > 0);
            reach(cell + 1, column + 1 < grid.columns);
            reach(cell - grid.columns, cell >= grid.columns);
            reach(cell + grid.columns, cell / grid.columns + 1 < grid.rows);
        }
    }
    return grid;
}

// The island under the face's middle or, where that falls between texels, under a corner.
int IslandOf(const ObjectFace& face, const Sheet& sheet, const CellGrid& grid) {
    const auto cell = [](float place, int size, int count) {
        return std::clamp(static_cast<int>(place * static_cast<float>(size)) / cellSize, 0,
                          count - 1);
    };
    const Vec2 middle = (face.map[0] + face.map[1] + face.map[2]) * (1 / 3.0f);
    for (const Vec2 place : {middle, face.map[0], face.map[1], face.map[2]}) {
        const int island =
            grid.islands[cell(place.y, sheet.picture->height, grid.rows) * grid.columns +
                         cell(place.x, sheet.picture->width, grid.columns)];
        if (island > 0) {
            return island;
        }
    }
    return 1;
}

// The texels near covered ones, so that what is drawn filtered looks as before. Their colours go on
// over the rest, which shows when the texture is drawn much smaller.
void CopyIslandPicture(const Sheet& sheet, std::span<const int> faces, const Object3D& object,
                       TextureIsland& island) {
    TexelMask covered = MakeTexelMask(island.width, island.height);
    for (const int i : faces) {
        FillUvTriangleMask(covered, object.faces[i].map);
    }
    // Widens the mask by the margin, first along the rows and then along the columns.
    for (const auto& [step, length, lines, next] :
         {std::array{1, island.width, island.height, island.width},
          std::array{island.width, island.height, island.width, 1}}) {
        for (int line = 0; line < lines; line++) {
            uint8_t* texels = &covered.texels[static_cast<size_t>(line) * next];
            int reach = 0;
            for (const bool isForward : {true, false}) {
                reach = 0;
                for (int i = 0; i < length; i++) {
                    uint8_t& texel =
                        texels[static_cast<size_t>(isForward ? i : length - 1 - i) * step];
                    reach = texel == 255 ? margin : reach - 1;
                    texel = reach >= 0 && texel == 0 ? 1 : texel;
                }
            }
            for (int i = 0; i < length; i++) {
                uint8_t& texel = texels[static_cast<size_t>(i) * step];
                texel = texel != 0 ? 255 : 0;
            }
        }
    }

    const ImageBuffer& source = *sheet.picture;
    if (!CreateImage(island.picture, island.width, island.height)) {
        return;
    }
    island.picture.hasAlpha = source.hasAlpha;
    const auto wrapped = [](int place, int size) { return (place % size + size) % size; };
    for (int y = 0; y < island.height; y++) {
        const size_t row = static_cast<size_t>(wrapped(island.y + y, source.height)) * source.width;
        for (int x = 0; x < island.width; x++) {
            const size_t i = static_cast<size_t>(y) * island.width + x;
            uint8_t* texel = &island.picture.pixels[4 * i];
            if (covered.texels[i] != 0) {
                std::copy_n(&source.pixels[4 * (row + wrapped(island.x + x, source.width))], 4,
                            texel);
            }
        }
    }
    FillChartGaps(island.picture, covered, -1);
}

struct TexelBounds {
    float left = std::numeric_limits<float>::max(), top = left;
    float right = std::numeric_limits<float>::lowest(), bottom = right;
};

// Adds the islands of one texture.
void AddIslands(Object3D& object, const Sheet& sheet, int texture, TextureIslands& found) {
    const CellGrid grid = FindIslandCells(sheet.mask);
    std::vector<std::vector<int>> facesOf(grid.islandCount);
    std::vector<TexelBounds> bounds(grid.islandCount);
    for (const int i : sheet.faces) {
        const int island = IslandOf(object.faces[i], sheet, grid) - 1;
        facesOf[island].push_back(i);
        TexelBounds& box = bounds[island];
        for (const Vec2& map : object.faces[i].map) {
            const float x = map.x * static_cast<float>(sheet.picture->width);
            const float y = map.y * static_cast<float>(sheet.picture->height);
            box = {std::min(box.left, x), std::min(box.top, y), std::max(box.right, x),
                   std::max(box.bottom, y)};
        }
    }
    std::vector<int> numbers(grid.islandCount, -1); // among all islands
    for (int k = 0; k < grid.islandCount; k++) {
        if (facesOf[k].empty()) {
            continue;
        }
        TextureIsland island = {.texture = texture};
        island.x = static_cast<int>(std::floor(bounds[k].left)) - margin;
        island.y = static_cast<int>(std::floor(bounds[k].top)) - margin;
        island.width = static_cast<int>(std::ceil(bounds[k].right)) + margin - island.x;
        island.height = static_cast<int>(std::ceil(bounds[k].bottom)) + margin - island.y;
        const Vec2 low = {static_cast<float>(island.x), static_cast<float>(island.y)};
        const Vec2 size = {static_cast<float>(island.width), static_cast<float>(island.height)};
        numbers[k] = static_cast<int>(found.islands.size());
        for (const int i : facesOf[k]) {
            found.ofFaces[i] = numbers[k];
            for (Vec2& map : object.faces[i].map) {
                map = {(map.x * static_cast<float>(sheet.picture->width) - low.x) / size.x,
                       (map.y * static_cast<float>(sheet.picture->height) - low.y) / size.y};
            }
        }
        found.islands.push_back(std::move(island));
    }
    ParallelFor(grid.islandCount, 1, [&](int k, int) {
        if (numbers[k] >= 0) {
            CopyIslandPicture(sheet, facesOf[k], object, found.islands[numbers[k]]);
        }
    });
}

bool HasPixels(const ImageBuffer* picture) {
    return picture != nullptr && !picture->grey && !picture->pixels.empty();
}

} // namespace

std::optional<TextureIslands> FindTextureIslands(Object3D& object,
                                                 const PictureOfTexture& pictureOf,
                                                 IslandGrouping grouping) {
    CopyVertexMapsToFaces(object);
    std::map<int, Sheet> sheets;
    std::map<int, PictureSize> repeatsOf;
    for (int i = 0; i < FaceCount(object); i++) {
        ObjectFace& face = object.faces[i];
        const PictureSize reach = MoveToFirstRepeat(face);
        PictureSize& repeats = repeatsOf[face.nt];
        repeats = {std::max(repeats.width, reach.width), std::max(repeats.height, reach.height)};
        sheets[face.nt].faces.push_back(i);
    }

    TextureIslands found;
    found.ofFaces.assign(object.faces.size(), -1);
    for (auto& [texture, sheet] : sheets) {
        sheet.picture = pictureOf(texture);
        if (!HasPixels(sheet.picture)) {
            continue;
        }
        const int64_t width = int64_t{sheet.picture->width} * repeatsOf[texture].width;
        const int64_t height = int64_t{sheet.picture->height} * repeatsOf[texture].height;
        if (std::max(width, height) > maximumAtlasSide) {
            return std::nullopt;
        }
        sheet.mask = MakeTexelMask(static_cast<int>(width), static_cast<int>(height));
        for (const int i : sheet.faces) {
            FillUvTriangleMask(sheet.mask, OnSheet(object.faces[i], sheet));
        }
        if (grouping == IslandGrouping::Rows) {
            FillRows(sheet.mask);
        }
        AddIslands(object, sheet, texture, found);
        sheet.mask = {};
    }
    assert(AreBelowOrNone(found.ofFaces, static_cast<int>(found.islands.size())));
    return found;
}

void FitMappingToOpaqueTexels(Object3D& object, const PictureOfTexture& pictureOf) {
    struct OpaqueBox {
        Vec2 low, size = {1, 1};
    };
    constexpr float around = 1.5f; // texels
    std::map<int, OpaqueBox> boxes;
    const auto boxOf = [&](int texture) {
        OpaqueBox box;
        const ImageBuffer* picture = pictureOf(texture);
        if (!HasPixels(picture)) {
            return box;
        }
        int left = picture->width, right = -1, top = picture->height, bottom = -1;
        for (int y = 0; y < picture->height; y++) {
            for (int x = 0; x < picture->width; x++) {
                if (picture->pixels[4 * (static_cast<size_t>(y) * picture->width + x) + 3] != 0) {
                    left = std::min(left, x);
                    right = std::max(right, x);
                    top = std::min(top, y);
                    bottom = y;
                }
            }
        }
        if (right < 0) {
            return box; // nothing shows anyway
        }
        const auto place = [](float texel, int size) {
            return std::clamp(texel / static_cast<float>(size), 0.0f, 1.0f);
        };
        box.low = {place(static_cast<float>(left) - around, picture->width),
                   place(static_cast<float>(top) - around, picture->height)};
        box.size = Vec2{place(static_cast<float>(right) + around, picture->width),
                        place(static_cast<float>(bottom) + around, picture->height)} -
                   box.low;
        return box;
    };
    CopyVertexMapsToFaces(object);
    for (ObjectFace& face : object.faces) {
        auto found = boxes.find(face.nt);
        if (found == boxes.end()) {
            found = boxes.emplace(face.nt, boxOf(face.nt)).first;
        }
        const auto& [low, size] = found->second;
        for (Vec2& map : face.map) {
            map = {low.x + size.x * map.x, low.y + size.y * map.y};
        }
    }
    ShareVerticesByFaceMaps(object);
    object.changed = true;
}

void CountRepeats(Object3D& object, std::vector<PictureSize>& repeatsOf) {
    CopyVertexMapsToFaces(object);
    for (ObjectFace& face : object.faces) {
        if (face.nt < 0 || face.nt >= static_cast<int>(repeatsOf.size())) {
            continue;
        }
        const PictureSize reach = MoveToFirstRepeat(face);
        PictureSize& repeats = repeatsOf[face.nt];
        repeats = {std::max(repeats.width, reach.width), std::max(repeats.height, reach.height)};
    }
}
