#pragma once

// Frames of animations and views of probes on their way into textures. All pixels are RGBA.

#include <cstdint>
#include <span>
#include <vector>

#include "engine/image/image_buffer.h"

// A picture that lies elsewhere, with as many pixels as it says.
struct FrameView {
    std::span<const uint8_t> rgba;
    int width = 0;
    int height = 0;
};

inline FrameView ViewOf(const ImageBuffer& picture) {
    return {picture.pixels, picture.width, picture.height};
}

// The frame in another size, with soft steps between its pixels. Empty if one of them has no area.
std::vector<uint8_t> ScaleFrame(const FrameView& frame, int width, int height);

// How bright a pixel is, from 0 to 255.
uint8_t BrightnessOf(const uint8_t* rgba);

// Each new pixel is the mean of four old ones. False: there is no such size, or no picture.
[[nodiscard]] bool ResizeImageBuffer(ImageBuffer& picture, int width, int height);

// Six square views in a cross of three columns and four rows, turned into a map with a column for
// each longitude and a row for each latitude from +y on. The cells are
//
//     .   +z  .
//     +y  +x  -y
//     .   -z  .
//     .   -x  .
//
// Empty without a cross or a size.
ImageBuffer BuildLatLongFromProbe(const ImageBuffer& cross, int size);
