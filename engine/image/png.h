#pragma once

// PNG pictures, the format in which the system keeps its own.

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "engine/image/grey_numbers.h"
#include "engine/image/image_buffer.h"

// ---- Reading

// The readers take every colour type, depth and interlacing. Grey pictures stay grey, those with an
// alpha channel get hasAlpha. So do files that name transparent colours (tRNS), as RGBA; in
// LoadPngMemory, which reads what projects have stored, these colours are opaque. For other RGB
// pictures the mode chooses the A byte; `alpha` is the given value, 255 in files:
//
//   0  255                             4   70
//   1  0 where R + G + B is below 10,  5   150
//      else alpha                      6   alpha
//   2  by brightness: dark is clear    7   alpha, but pixels of pure magenta become 0, 0, 0, 0
//   3  128
//
// Mode 88 gives palette pictures their palette numbers as grey bytes, in place of colours.
// False: missing or damaged, and the picture stays as it was.
[[nodiscard]] bool LoadPngFile(std::string_view path, ImageBuffer& picture, int mode = 0);
// The same of a file that was read already, or that lies within another.
[[nodiscard]] bool LoadPngFileBytes(std::span<const uint8_t> bytes, ImageBuffer& picture,
                                    int mode = 0);
[[nodiscard]] bool LoadPngMemory(std::span<const uint8_t> bytes, ImageBuffer& picture, int mode = 0,
                                 uint8_t alpha = 255);
// Grey pictures of 16 bits that aren't interlaced. False: it is another one.
[[nodiscard]] bool DecodePngNumbers(std::span<const uint8_t> bytes, GreyNumbers& picture);

// ---- Writing

// The filter prepares the rows for packing: each byte is stored as its difference to 0: nothing,
// 1: the pixel to the left, 2: the pixel above, 3: the mean of the two.

// The whole file; empty if the picture is. The first takes every picture, the second RGBA pixels
// and the third grey ones.
std::vector<uint8_t> EncodePngRgb(const ImageBuffer& picture, int filter);
std::vector<uint8_t> EncodePngRgba(const ImageBuffer& picture, int filter);
std::vector<uint8_t> EncodePngGrey(const ImageBuffer& picture);

// False: the file could not be written, and an old one stays.
[[nodiscard]] bool SavePngRgb(std::string_view path, const ImageBuffer& picture, int filter);
// Keeps the alpha of pictures that have some, and grey ones grey. The filter is for RGB only.
[[nodiscard]] bool SavePngRgba(std::string_view path, const ImageBuffer& picture, int filter);
