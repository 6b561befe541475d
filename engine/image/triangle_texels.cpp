#include "engine/image/triangle_texels.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <numeric>

#include "platform/basics/convert.h"

namespace {

constexpr int alphaLimit = 16;

struct TexelCounts {
    int64_t all = 0, transparent = 0, opaque = 0;
};

struct TexelPlace {
    int64_t column = 0, row = 0;
};

// Which repeat of the texture the map begins in, so that all corners stay together.
float FirstRepeat(const MapTriangle& map, float Vec2::*axis) {
    return std::floor(std::min({map[0].*axis, map[1].*axis, map[2].*axis}));
}

int64_t ColumnAt(const TexelPlace& a, const TexelPlace& b, int64_t row) {
    return a.row == b.row ? a.column
                          : a.column + (b.column - a.column) * (row - a.row) / (b.row - a.row);
}

bool HasPixels(const ImageBuffer& texture) {
    return texture.width > 0 && texture.height > 0 &&
           texture.pixels.size() >= size_t{4} * texture.width * texture.height;
}

TexelCounts CountTexels(const ImageBuffer& texture, const MapTriangle& map) {
    assert(!texture.grey);
    TexelCounts counts;
    const bool isNumber = std::ranges::all_of(
        map, [](const Vec2& point) { return std::isfinite(point.x) && std::isfinite(point.y); });
    if (!HasPixels(texture) || !isNumber) {
        return counts;
    }
    const Vec2 origin = {FirstRepeat(map, &Vec2::x), FirstRepeat(map, &Vec2::y)};
    const auto texelOf = [](float way, int size) {
        constexpr float farthest = 2e9f; // the products below have room in 64 bits
        return TruncateToInt(std::min(way * static_cast<float>(size), farthest));
    };
    std::array<TexelPlace, 3> corners;
    for (int i = 0; i < 3; i++) {
        corners[i] = {texelOf(map[i].x - origin.x, texture.width),
                      texelOf(map[i].y - origin.y, texture.height)};
    }
    std::ranges::stable_sort(corners, {}, &TexelPlace::row);
    const auto& [top, middle, bottom] = corners;
    // A map that repeats the texture passes its rows as often: it is enough to meet each once,
    // which steps do that have no divisor in common with the height.
    int64_t step = std::max<int64_t>((bottom.row - top.row) / texture.height, 1);
    while (std::gcd(step, int64_t{texture.height}) > 1) {
        step--;
    }
    for (int64_t row = top.row; row < bottom.row; row += step) {
        const int64_t a = ColumnAt(top, bottom, row);
        const int64_t b =
            row < middle.row ? ColumnAt(top, middle, row) : ColumnAt(middle, bottom, row);
        const int64_t first = std::min(a, b);
        const int64_t count = std::min<int64_t>(std::max(a, b) - first, texture.width);
        const uint8_t* texels = &texture.pixels[4 * (row % texture.height) * texture.width];
        for (int64_t column = first; column < first + count; column++) {
            const int alpha = texels[4 * (column % texture.width) + 3];
            counts.all++;
            counts.transparent += alpha < alphaLimit ? 1 : 0;
            counts.opaque += alpha > alphaLimit ? 1 : 0;
        }
    }
    return counts;
}

} // namespace

bool UvTriangleHasTransparentTexels(const ImageBuffer& texture, const MapTriangle& map) {
    return CountTexels(texture, map).transparent > 0;
}

bool UvTriangleTransparentShareExceeds(const ImageBuffer& texture, const MapTriangle& map,
                                       float share) {
    const TexelCounts counts = CountTexels(texture, map);
    return static_cast<float>(counts.transparent) > share * static_cast<float>(counts.all);
}

bool UvTriangleFullyTransparent(const ImageBuffer& texture, const MapTriangle& map) {
    return CountTexels(texture, map).opaque == 0;
}

bool UvTriangleCoversTexels(const ImageBuffer& texture, const MapTriangle& map) {
    return CountTexels(texture, map).all > 0;
}
