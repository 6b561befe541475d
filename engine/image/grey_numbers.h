#pragma once

// Grey pictures whose pixels are more than shades, such as the metres of a map.

#include <cstdint>
#include <vector>

#include "engine/image/image_buffer.h"

struct GreyNumbers {
    std::vector<float> numbers; // row by row
    int width = 0;
    int height = 0;
    uint32_t orientation = 1; // see TurnUpright; pictures that are made of the numbers heed it
    bool mayBeShades = false; // whole ones from 0 to 65,535, where the last one may mean white
};

// Zeros. False: no such size or no memory, and the picture stays as it was.
[[nodiscard]] bool CreateGreyNumbers(GreyNumbers& picture, int64_t width, int64_t height);

// The land of a map as a grey picture: its lowest place is 0 and its highest one 255. Places
// without a height, which maps mark with numbers that no land has, are 0. False: it has no heights,
// or its numbers are shades, which the readers of pictures know.
[[nodiscard]] bool HeightsOfMap(const GreyNumbers& map, ImageBuffer& heights);

// A grey picture of what the numbers are: shades if all lie between 0, black, and 1, white; else
// heights or, where no land is that high, shades of 32 bits.
[[nodiscard]] bool PictureOfNumbers(const GreyNumbers& numbers, ImageBuffer& picture);
