#include "engine/modeller/painting/free_texels.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <limits>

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

} // namespace

std::vector<PaintUndoRect> FillFreeTexels(const PaintSurface& surface, const PaintStroke& stroke,
                                          PaintedPicture name, const ImageBuffer& picture) {
    constexpr int pieceSide = 64;
    // Beside the faces, brushes paint all texels up to the first distance and none from the second.
    constexpr int surelyPainted = 5, neverPainted = 7;
    const int reach = std::max({32, picture.width / 32, picture.height / 32});
    PictureRect painted;
    for (const PaintUndoRect& rect : stroke.rects) {
        if (rect.picture == name) {
            painted = painted.width == 0 ? rect.place : Union(painted, rect.place);
        }
    }
    if (painted.width == 0 || picture.grey || !HasFreeTexels(surface, name.slot)) {
        return {};
    }
    const PictureRect changed = Grown(painted, reach, picture);
    const PictureRect area = Grown(changed, 2 * reach, picture); // with all that the ways depend on
    ImageBuffer before = {CopyImageRect(picture, area), area.width, area.height};
    for (PaintUndoRect rect : stroke.rects) {
        if (rect.picture == name) {
            rect.place.x -= area.x;
            rect.place.y -= area.y;
            PasteImageRect(before, rect);
        }
    }
    const std::vector<TexelWay> ways =
        FindWaysToCovered(FindShownTexels(surface, name.slot, picture, area));
    // False: something else stands there.
    const auto fill = [&](PaintUndoRect& piece) {
        const PictureRect& place = piece.place;
        for (int i = 0; i < place.width * place.height; i++) {
            const int x = place.x + i % place.width, y = place.y + i / place.width;
            const int inArea = (y - area.y) * area.width + x - area.x;
            const TexelWay way = ways[inArea];
            const int square = SquareOf(way);
            if (square <= surelyPainted * surelyPainted || square > reach * reach) {
                continue;
            }
            const uint8_t* old = &before.pixels[size_t{4} * inArea];
            const size_t oldSource = size_t{4} * (inArea + way.y * area.width + way.x);
            if (square >= neverPainted * neverPainted && !IsWhite(old) &&
                !IsAlike(old, &before.pixels[oldSource])) {
                return false;
            }
            const size_t source = size_t{4} * ((y + way.y) * picture.width + x + way.x);
            std::copy_n(&picture.pixels[source], 4, &piece.pixels[size_t{4} * i]);
        }
        return true;
    };
    std::vector<PaintUndoRect> pieces;
    for (int y = changed.y; y < changed.y + changed.height; y += pieceSide) {
        for (int x = changed.x; x < changed.x + changed.width; x += pieceSide) {
            PaintUndoRect piece = {name,
                                   {x, y, std::min(pieceSide, changed.x + changed.width - x),
                                    std::min(pieceSide, changed.y + changed.height - y)},
                                   {}};
            piece.pixels = CopyImageRect(picture, piece.place);
            if (!fill(piece)) {
                return {};
            }
            if (piece.pixels != CopyImageRect(picture, piece.place)) {
                pieces.push_back(std::move(piece));
            }
        }
    }
    return pieces;
}
