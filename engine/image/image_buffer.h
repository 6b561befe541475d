#pragma once

// The one picture record that every reader fills and every consumer takes.

#include <cstdint>
#include <vector>

// Rows run from the top of the picture, without gaps: four bytes a pixel (R, G, B, A), or one when
// grey. Empty: no picture.
struct ImageBuffer {
    std::vector<uint8_t> pixels;
    int width = 0;
    int height = 0;
    bool hasAlpha =
        false;         // the A bytes come from the picture itself; else consumers may write them
    bool grey = false; // one byte a pixel
};
