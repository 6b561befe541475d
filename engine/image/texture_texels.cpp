#include "engine/image/texture_texels.h"

#include <algorithm>
#include <cassert>
#include <cstdlib>

#include "platform/basics/convert.h"

const uint8_t* TexelAt(const ImageBuffer& texture, Vec2 map) {
    assert(!texture.grey && !texture.pixels.empty());
    const auto placeAlong = [](float coordinate, int size) {
        const int place = TruncateToInt(coordinate * static_cast<float>(size)) % size;
        return static_cast<size_t>(place < 0 ? place + size : place);
    };
    const size_t row = placeAlong(map.y, texture.height);
    return &texture.pixels[4 * (row * texture.width + placeAlong(map.x, texture.width))];
}

void DrawPixelLine(ImageBuffer& picture, int x0, int y0, int x1, int y1,
                   const std::array<uint8_t, 3>& colour) {
    constexpr int farthest = 1 << 30; // its squares still fit
    if (std::ranges::any_of(std::array{x0, y0, x1, y1},
                            [](int place) { return place < -farthest || place > farthest; })) {
        return;
    }
    const int64_t dx = int64_t{x1} - x0, dy = int64_t{y1} - y0;
    const bool isSteep = std::abs(dx) <= std::abs(dy);
    const int64_t steps = isSteep ? std::abs(dy) : std::abs(dx);
    // Each step is a pixel along the longer way, so those outside can be skipped at once.
    const int64_t start = isSteep ? y0 : x0, end = isSteep ? picture.height : picture.width;
    const bool isForward = (isSteep ? dy : dx) > 0;
    const int64_t first = isForward ? -start : start - end + 1;
    const int64_t last = isForward ? end - start : start + 1;
    for (int64_t i = std::max<int64_t>(first, 0); i < std::min(last, steps); i++) {
        const int64_t x = x0 + i * dx / steps, y = y0 + i * dy / steps;
        if (x >= 0 && x < picture.width && y >= 0 && y < picture.height) {
            std::ranges::copy(colour, picture.pixels.begin() + 4 * (y * picture.width + x));
        }
    }
}

void DrawBlackLine(ImageBuffer& picture, int x0, int y0, int x1, int y1) {
    DrawPixelLine(picture, x0, y0, x1, y1, {0, 0, 0});
}
