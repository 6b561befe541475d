#include "engine/image/glass_pictures.h"

#include <algorithm>
#include <cstddef>

bool IsPictureOfGlass(std::span<const uint8_t> pixels) {
    constexpr size_t lookedAt = 500;
    const size_t count = pixels.size() / 4;
    const size_t step = count / lookedAt | 1; // odd: it meets all columns
    for (size_t i = 0; i < count; i += step) {
        if (pixels[4 * i + 3] >= glassAlpha) {
            return false;
        }
    }
    return count > 0;
}

bool IsNowhereOpaque(std::span<const uint8_t> pixels) {
    constexpr uint8_t almostOpaque = 252; // 99 percent
    uint8_t most = 0;
    for (size_t i = 3; i < pixels.size() && most <= almostOpaque; i += 4) {
        most = std::max(most, pixels[i]);
    }
    return most > 0 && most <= almostOpaque;
}

bool HasClearAreas(std::span<const uint8_t> pixels, int width, int limit) {
    constexpr int side = 48, reach = 3; // places that are looked at across and down; pixels around
    constexpr int leastShare = 64;      // one place in so many
    constexpr int unseen = 16;          // such pixels aren't drawn
    const int height = width > 0 ? static_cast<int>(pixels.size() / 4 / width) : 0;
    const auto isClear = [&](int x, int y) {
        const int alpha = pixels[4 * (static_cast<size_t>(y) * width + x) + 3];
        return alpha >= unseen && alpha < limit;
    };
    int clearCount = 0;
    for (int i = 0; i < side * side; i++) {
        const int x = (2 * (i % side) + 1) * width / (2 * side);
        const int y = (2 * (i / side) + 1) * height / (2 * side);
        const int left = std::max(x - reach, 0), right = std::min(x + reach, width - 1);
        const int top = std::max(y - reach, 0), bottom = std::min(y + reach, height - 1);
        clearCount += height > 0 && isClear(x, y) && isClear(left, y) && isClear(right, y) &&
                      isClear(x, top) && isClear(x, bottom);
    }
    return clearCount * leastShare > side * side;
}
