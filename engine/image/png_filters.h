#pragma once

// The row filters of the PNG format. A filtered byte is the difference to a guess made from the
// pixel to the left, the one above and the one above that to the left; missing ones count as 0.

#include <cstddef>
#include <cstdint>
#include <span>

enum class PngFilter : uint8_t { None = 0, Sub = 1, Up = 2, Average = 3, Paeth = 4 };

// Both restore one row and take the restored row above it, which is all zeros for the first one.

// In place.
void UndoPngFilter(PngFilter filter, std::span<uint8_t> row, const uint8_t* above, int pixelBytes);

// 8-bit RGB or RGBA pixels into RGBA ones, four channels at a time. RGB pixels get the alpha. One
// byte behind the filtered ones may be read.
void UndoPngFilterToRgba(PngFilter filter, const uint8_t* filtered, int channels,
                         const uint8_t* above, std::span<uint8_t> row, uint8_t alpha);
