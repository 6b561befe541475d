#include "engine/image/grey_numbers.h"

#include <algorithm>
#include <limits>
#include <new>

namespace {

// False for what isn't a number, too.
bool IsHeight(float number) {
    constexpr float deepest = -9999, highest = 1e6f;
    return number > deepest && number < highest;
}

} // namespace

bool CreateGreyNumbers(GreyNumbers& picture, int64_t width, int64_t height) {
    if (!IsPictureSize(width, height)) {
        return false;
    }
    try {
        picture.numbers.assign(static_cast<size_t>(width * height), 0);
    } catch (const std::bad_alloc&) {
        return false;
    }
    picture.width = static_cast<int>(width);
    picture.height = static_cast<int>(height);
    return true;
}

bool HeightsOfMap(const GreyNumbers& map, ImageBuffer& heights) {
    constexpr float darkShades = 16384; // no land is that high, and hardly a picture that dark
    float low = std::numeric_limits<float>::max(), high = std::numeric_limits<float>::lowest();
    float mark = 0; // of places without a height; several such numbers are shades of 32 bits
    for (const float number : map.numbers) {
        if (IsHeight(number)) {
            low = std::min(low, number);
            high = std::max(high, number);
        } else if (number > 0) {
            if (mark != 0 && mark != number) {
                return false;
            }
            mark = number;
        }
    }
    ImageBuffer picture;
    if (low > high || (map.mayBeShades && high >= darkShades) ||
        !CreateImage(picture, map.width, map.height, true)) {
        return false;
    }
    const float scale = high > low ? 255 / (high - low) : 0;
    std::ranges::transform(map.numbers, picture.pixels.begin(), [&](float number) {
        return IsHeight(number) ? static_cast<uint8_t>((number - low) * scale) : uint8_t{0};
    });
    heights = std::move(picture);
    return true;
}
