#include "engine/image/glass_pictures.h"

#include <cstddef>

bool IsPictureOfGlass(std::span<const uint8_t> pixels) {
    constexpr size_t lookedAt = 500;
    constexpr uint8_t half = 128;
    const size_t count = pixels.size() / 4;
    const size_t step = count / lookedAt | 1; // odd: it meets all columns
    for (size_t i = 0; i < count; i += step) {
        if (pixels[4 * i + 3] >= half) {
            return false;
        }
    }
    return count > 0;
}
