#pragma once

// A picture as the windows take and give it: icons, previews, photographs of dialogs.

#include <cstdint>
#include <vector>

struct RgbaPicture {
    int width = 0;
    int height = 0;
    std::vector<uint8_t> pixels; // red, green, blue, alpha; rows from the top, without gaps
};
