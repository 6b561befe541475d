#include "engine/modeller/painting/free_texels.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <limits>
#include <numeric>

#include "engine/modeller/mapping/chart_texels.h"

namespace {

// From a texel to another one.
struct TexelWay {
    int16_t x = 0, y = 0;
};
constexpr int16_t noWay = std::numeric_limits<int16_t>::max();

int SquareOf(TexelWay way) {
    return way.x * way.x + way.y * way.y;
}

PictureRect Grown(const PictureRect& rect, int texels, const ImageBuffer& picture) {
    return ClippedToPicture(
        {rect.x - texels, rect.y - texels, rect.width + 2 * texels, rect.height + 2 * texels},
        picture);
}

// The texels of the area that faces show.
TexelMask FindShownTexels(const PaintSurface& surface, int texture, const ImageBuffer& picture,
                          const PictureRect& area) {
    TexelMask shown = MakeTexelMask(area.width, area.height);
    for (const ShownParts* parts : {&surface.own, &surface.others}) {
        for (const ShownPart& part : parts->parts) {
            if (part.texture == texture) {
                FillUvTriangleMask(shown, part.map, picture.width, picture.height, area.x, area.y);
            }
        }
    }
    return shown;
}

// Takes over the shortest ways of the texels that come before each one in this direction, 1 or -1.
void SpreadWays(std::vector<TexelWay>& ways, int width, int height, int direction) {
    constexpr std::array<std::array<int, 2>, 4> neighbours = {
        {{-1, 0}, {-1, -1}, {0, -1}, {1, -1}}};
    for (int i = 0; i < width * height; i++) {
        const int place = direction > 0 ? i : width * height - 1 - i;
        TexelWay& way = ways[place];
        if (way.x == 0 && way.y == 0) {
            continue;
        }
        const int x = place % width, y = place / width;
        for (const auto& [right, down] : neighbours) {
            const int nextX = x + right * direction, nextY = y + down * direction;
            if (nextX < 0 || nextX >= width || nextY < 0 || nextY >= height) {
                continue;
            }
            const TexelWay next = ways[nextY * width + nextX];
            if (next.x == noWay) {
                continue;
            }
            const TexelWay longer = {static_cast<int16_t>(next.x + right * direction),
                                     static_cast<int16_t>(next.y + down * direction)};
            if (SquareOf(longer) < SquareOf(way)) {
                way = longer;
            }
        }
    }
}

// From every texel to the next covered one; they keep to themselves.
std::vector<TexelWay> FindWaysToCovered(const TexelMask& mask) {
    std::vector<TexelWay> ways(mask.texels.size());
    std::ranges::transform(mask.texels, ways.begin(), [](uint8_t covered) {
        return covered != 0 ? TexelWay{} : TexelWay{noWay, 0};
    });
    SpreadWays(ways, mask.width, mask.height, 1);
    SpreadWays(ways, mask.width, mask.height, -1);
    return ways;
}

bool IsAlike(const uint8_t* a, const uint8_t* b) {
    constexpr int rounding = 16; // of pictures that were stored with losses
    return std::equal(a, a + 4, b, [](int x, int y) { return std::abs(x - y) <= rounding; });
}

bool IsWhite(const uint8_t* texel) {
    return std::all_of(texel, texel + 4, [](uint8_t value) { return value == 255; });
}

// A stroke in its picture, tile by tile.
struct PaintedTiles {
    const ImageBuffer& picture;
    int columns = (picture.width + paintTileSide - 1) / paintTileSide;
    int rows = (picture.height + paintTileSide - 1) / paintTileSide;
    std::vector<const PaintUndoRect*> before; // of each tile; null: the stroke hasn't met it
    std::vector<bool> isNear;                 // the stroke

    const uint8_t* TexelBefore(int x, int y) const {
        const PaintUndoRect* tile = before[y / paintTileSide * columns + x / paintTileSide];
        if (tile == nullptr) {
            return &picture.pixels[size_t{4} * (size_t{1} * y * picture.width + x)];
        }
        const PictureRect& place = tile->place;
        return &tile->pixels[size_t{4} * ((y - place.y) * place.width + x - place.x)];
    }
};

PaintedTiles FindPaintedTiles(const PaintStroke& stroke, PaintedPicture name,
                              const ImageBuffer& picture, int reach) {
    PaintedTiles tiles = {picture};
    tiles.before.resize(size_t{1} * tiles.columns * tiles.rows);
    tiles.isNear.resize(tiles.before.size());
    for (const PaintUndoRect& rect : stroke.rects) {
        if (rect.picture != name) {
            continue;
        }
        const auto [x, y, width, height] = Grown(rect.place, reach, picture);
        for (int row = y / paintTileSide; row * paintTileSide < y + height; row++) {
            for (int column = x / paintTileSide; column * paintTileSide < x + width; column++) {
                tiles.isNear[row * tiles.columns + column] = true;
            }
        }
        tiles.before[rect.place.y / paintTileSide * tiles.columns + rect.place.x / paintTileSide] =
            &rect;
    }
    return tiles;
}

// The tiles of the block that are near the stroke.
std::vector<PictureRect> TilesToFill(const PaintedTiles& tiles, const PictureRect& block) {
    std::vector<PictureRect> found;
    for (int y = block.y; y < block.y + block.height; y += paintTileSide) {
        for (int x = block.x; x < block.x + block.width; x += paintTileSide) {
            if (tiles.isNear[y / paintTileSide * tiles.columns + x / paintTileSide]) {
                found.push_back(
                    ClippedToPicture({x, y, paintTileSide, paintTileSide}, tiles.picture));
            }
        }
    }
    return found;
}

// Where the free texels of an area take their colours from.
struct ColourSources {
    PictureRect area;
    std::vector<TexelWay> ways;
    int reach = 0;
};

// False: something else stands there.
bool FillTile(const PaintedTiles& tiles, const ColourSources& sources, PaintUndoRect& piece) {
    // Beside the faces, brushes paint all texels up to the first distance and none from the second.
    constexpr int surelyPainted = 5, neverPainted = 7;
    const auto& [area, ways, reach] = sources;
    const ImageBuffer& picture = tiles.picture;
    const PictureRect& place = piece.place;
    for (int i = 0; i < place.width * place.height; i++) {
        const int x = place.x + i % place.width, y = place.y + i / place.width;
        const TexelWay way = ways[(y - area.y) * area.width + x - area.x];
        const int square = SquareOf(way);
        if (square <= surelyPainted * surelyPainted || square > reach * reach) {
            continue;
        }
        const uint8_t* old = tiles.TexelBefore(x, y);
        if (square >= neverPainted * neverPainted && !IsWhite(old) &&
            !IsAlike(old, tiles.TexelBefore(x + way.x, y + way.y))) {
            return false;
        }
        const size_t source = size_t{4} * (size_t{1} * (y + way.y) * picture.width + x + way.x);
        std::copy_n(&picture.pixels[source], 4, &piece.pixels[size_t{4} * i]);
    }
    return true;
}

} // namespace

std::vector<PaintUndoRect> FillFreeTexels(const PaintSurface& surface, const PaintStroke& stroke,
                                          PaintedPicture name, const ImageBuffer& picture) {
    constexpr int blockSide = 16 * paintTileSide; // one after the other, as they take much memory
    const int reach = std::max({32, picture.width / 32, picture.height / 32});
    if (picture.grey || !HasFreeTexels(surface, name.slot)) {
        return {};
    }
    const PaintedTiles tiles = FindPaintedTiles(stroke, name, picture, reach);
    std::vector<PaintUndoRect> pieces;
    for (int block = 0, columns = (picture.width + blockSide - 1) / blockSide;
         block / columns * blockSide < picture.height; block++) {
        const std::vector<PictureRect> places =
            TilesToFill(tiles, ClippedToPicture({block % columns * blockSide,
                                                 block / columns * blockSide, blockSide, blockSide},
                                                picture));
        if (places.empty()) {
            continue;
        }
        const PictureRect area = Grown(
            std::accumulate(places.begin(), places.end(), places.front(), Union), reach, picture);
        const ColourSources sources = {
            area, FindWaysToCovered(FindShownTexels(surface, name.slot, picture, area)), reach};
        for (const PictureRect& place : places) {
            const std::vector<uint8_t> painted = CopyImageRect(picture, place);
            PaintUndoRect piece = {name, place, painted};
            if (!FillTile(tiles, sources, piece)) {
                return {};
            }
            if (piece.pixels != painted) {
                pieces.push_back(std::move(piece));
            }
        }
    }
    return pieces;
}
