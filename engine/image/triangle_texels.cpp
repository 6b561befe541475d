#include "engine/image/triangle_texels.h"

#include <algorithm>
#include <cmath>

#include "platform/basics/convert.h"

namespace {

constexpr int alphaLimit = 16;

struct TexelCounts {
    int64_t all = 0, transparent = 0, opaque = 0;
};

struct TexelPlace {
    int64_t column = 0, row = 0;
};

// Whole numbers up to 0 become 1, and those above it 0.
float WithinOneTile(float coordinate) {
    if (!std::isfinite(coordinate)) {
        return 0;
    }
    return coordinate - std::trunc(coordinate) + (coordinate > 0 ? 0.0f : 1.0f);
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
    TexelCounts counts;
    if (!HasPixels(texture)) {
        return counts;
    }
    std::array<TexelPlace, 3> corners;
    for (int i = 0; i < 3; i++) {
        corners[i] = {TruncateToInt(WithinOneTile(map[i].x) * static_cast<float>(texture.width)),
                      TruncateToInt(WithinOneTile(map[i].y) * static_cast<float>(texture.height))};
    }
    std::ranges::stable_sort(corners, {}, &TexelPlace::row);
    const auto& [top, middle, bottom] = corners;
    for (int64_t row = top.row; row < bottom.row; row++) {
        const int64_t a = ColumnAt(top, bottom, row);
        const int64_t b =
            row < middle.row ? ColumnAt(top, middle, row) : ColumnAt(middle, bottom, row);
        const int64_t first = std::min(a, b) % texture.width;
        int64_t end = std::max(a, b) % texture.width;
        end = end < first ? texture.width : end; // across the border only up to it
        const uint8_t* texels = &texture.pixels[4 * (row % texture.height) * texture.width];
        for (int64_t column = first; column < end; column++) {
            const int alpha = texels[4 * column + 3];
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
