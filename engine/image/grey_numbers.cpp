#include "engine/image/grey_numbers.h"

#include <algorithm>
#include <limits>
#include <new>

#include "engine/image/picture_shapes.h"

namespace {

constexpr float whiteOf32Bits = 4294967296;

// False for what isn't a number, too.
bool IsHeight(float number) {
    constexpr float deepest = -9999, highest = 1e6f;
    return number > deepest && number < highest;
}

// From 0 at `low` to 255 at `high`; what is no number between them is 0.
bool Stretch(const GreyNumbers& map, float low, float high, ImageBuffer& picture) {
    ImageBuffer stretched;
    if (!CreateImage(stretched, map.width, map.height, true)) {
        return false;
    }
    const float scale = high > low ? 255 / (high - low) : 0;
    std::ranges::transform(map.numbers, stretched.pixels.begin(), [&](float number) {
        const bool isBetween = number >= low && number <= high;
        return isBetween ? static_cast<uint8_t>((number - low) * scale) : uint8_t{0};
    });
    TurnUpright(stretched, map.orientation);
    picture = std::move(stretched);
    return true;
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
    // Black and one shade of 32 bits, rather than a sea with holes.
    const bool isMask = low == 0 && high == 0 && mark != 0 && mark <= whiteOf32Bits;
    const bool isMap = low <= high && !isMask && !(map.mayBeShades && high >= darkShades);
    return isMap && Stretch(map, low, high, heights);
}

bool PictureOfNumbers(const GreyNumbers& numbers, ImageBuffer& picture) {
    const auto areShades = [&](float white) {
        return std::ranges::all_of(numbers.numbers,
                                   [&](float number) { return number >= 0 && number <= white; });
    };
    if (areShades(1)) {
        return Stretch(numbers, 0, 1, picture);
    }
    return HeightsOfMap(numbers, picture) ||
           (areShades(whiteOf32Bits) && Stretch(numbers, 0, whiteOf32Bits, picture));
}
