#include "engine/image/image_in_quad.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <vector>

namespace {

struct TexturePlace {
    float u = 0, v = 0;
};

// A row of the target: from which pixel to which one, and what the source has there.
struct RowSpan {
    int64_t xMin = 0, xMax = 0;
    TexturePlace atMin, atMax;
};

// The row at the lower end belongs to the next edge.
void WalkQuadEdge(std::vector<RowSpan>& rows, PixelPlace from, PixelPlace to, TexturePlace mapFrom,
                  TexturePlace mapTo) {
    if (from.y > to.y) {
        std::swap(from, to);
        std::swap(mapFrom, mapTo);
    }
    const int64_t count = int64_t{to.y} - from.y;
    const int64_t first = std::max<int64_t>(0, -int64_t{from.y});
    const int64_t last = std::min<int64_t>(count, std::ssize(rows) - from.y);
    for (int64_t i = first; i < last; i++) {
        RowSpan& row = rows[from.y + i];
        const int64_t x = from.x + (int64_t{to.x} - from.x) * i / count;
        const float t = static_cast<float>(i) / static_cast<float>(count);
        const TexturePlace map = {mapFrom.u + (mapTo.u - mapFrom.u) * t,
                                  mapFrom.v + (mapTo.v - mapFrom.v) * t};
        if (x < row.xMin) {
            row.xMin = x;
            row.atMin = map;
        }
        if (x > row.xMax) {
            row.xMax = x;
            row.atMax = map;
        }
    }
}

// Fixed point with ten bits behind the point.
constexpr int fractionBits = 10;

int Between(int a, int b, int fraction) {
    return a >= b ? b + ((fraction * (a - b)) >> 8) : b - ((fraction * (b - a)) >> 8);
}

// From the pixel at x and y to its right and lower neighbours.
std::array<int, 4> SmoothTexel(const ImageBuffer& source, int64_t x, int64_t y) {
    const int64_t left = std::clamp<int64_t>(x >> fractionBits, 0, source.width - 1);
    const int64_t top = std::clamp<int64_t>(y >> fractionBits, 0, source.height - 1);
    const int64_t right = std::min<int64_t>(left + 1, source.width - 1);
    const int64_t bottom = std::min<int64_t>(top + 1, source.height - 1);
    const int alongX = static_cast<int>(x >> 2 & 255), alongY = static_cast<int>(y >> 2 & 255);
    const auto pixel = [&source](int64_t column, int64_t row) {
        return &source.pixels[4 * (row * source.width + column)];
    };
    std::array<int, 4> texel;
    for (int i = 0; i < 4; i++) {
        const int first = Between(pixel(left, bottom)[i], pixel(left, top)[i], alongY);
        const int second = Between(pixel(right, bottom)[i], pixel(right, top)[i], alongY);
        texel[i] = Between(second, first, alongX);
    }
    return texel;
}

void Blend(uint8_t* target, const std::array<int, 4>& texel, bool darkMode) {
    const int weight = darkMode ? (texel[2] + 6 * texel[1] + 3 * texel[0]) / 10 : texel[3];
    for (int i = 0; i < 4; i++) {
        const int part = i < 3 ? texel[i] : weight;
        target[i] = static_cast<uint8_t>((weight * part + target[i] * (255 - weight)) >> 8);
    }
}

void DrawRow(const RowSpan& row, uint8_t* pixels, int width, const ImageBuffer& source,
             bool darkMode) {
    const auto place = [](float share, int size) {
        return static_cast<int64_t>(static_cast<float>(size - 1) * share) << fractionBits;
    };
    const int64_t length = row.xMax - row.xMin;
    int64_t x = place(row.atMin.u, source.width), y = place(row.atMin.v, source.height);
    const int64_t stepX = (place(row.atMax.u, source.width) - x) / length;
    const int64_t stepY = (place(row.atMax.v, source.height) - y) / length;
    const int64_t first = std::max<int64_t>(row.xMin, 0), last = std::min<int64_t>(row.xMax, width);
    x += stepX * (first - row.xMin);
    y += stepY * (first - row.xMin);
    for (int64_t column = first; column < last; column++) {
        Blend(pixels + 4 * column, SmoothTexel(source, x, y), darkMode);
        x += stepX;
        y += stepY;
    }
}

} // namespace

void MapImageToQuad(const std::array<PixelPlace, 4>& corners, ImageBuffer& target,
                    const ImageBuffer& source, bool darkMode) {
    if (target.pixels.empty() || source.pixels.empty()) {
        return;
    }
    constexpr TexturePlace maps[] = {{0, 0}, {1, 0}, {1, 1}, {0, 1}};
    constexpr int64_t far = int64_t{1} << 40;
    std::vector<RowSpan> rows(target.height, RowSpan{far, -far, {}, {}});
    for (int i = 0; i < 4; i++) {
        const int next = (i + 1) % 4;
        WalkQuadEdge(rows, corners[i], corners[next], maps[i], maps[next]);
    }
    for (int y = 0; y < target.height; y++) {
        if (rows[y].xMin < rows[y].xMax) {
            DrawRow(rows[y], &target.pixels[size_t{4} * y * target.width], target.width, source,
                    darkMode);
        }
    }
}
