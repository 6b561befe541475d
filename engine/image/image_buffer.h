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
    bool hasAlpha = false; // the A bytes are the picture's own; else consumers may write them
    bool grey = false;     // one byte a pixel
};

// No reader makes a larger picture: a few damaged bytes must not ask for all memory.
constexpr int64_t maximumPicturePixels = int64_t{1} << 28; // 16,384 x 16,384
bool IsPictureSize(int64_t width, int64_t height);

// A picture of zeros without alpha. False: no such size or no memory, and the picture stays as it
// was.
[[nodiscard]] bool CreateImage(ImageBuffer& picture, int64_t width, int64_t height,
                               bool grey = false);

// Gives every pixel this A byte. Grey pictures have none.
void FillImageAlpha(ImageBuffer& picture, uint8_t alpha);

// Gives back their colours to RGBA pixels whose colours were multiplied by their alpha.
void DivideByAlpha(ImageBuffer& picture);

// Turns a grey picture into RGBA pixels whose four bytes are the grey one.
void ExpandGreyImage(ImageBuffer& picture);

// Stretches the picture to this size; each new pixel is the old one at its place. An empty picture,
// or a size that CreateImage refuses, changes nothing.
void ImageResizeNearest(ImageBuffer& picture, int width, int height);

// Stretches the picture to the next multiples of 128, the sizes that textures have.
void ImageResizeToMultipleOf128(ImageBuffer& picture);
