#pragma once

// TIFF pictures.

#include <cstdint>
#include <span>

#include "engine/image/grey_numbers.h"
#include "engine/image/image_buffer.h"

// Fills RGBA pixels. A grey file of floating-point, signed or 32-bit numbers gives a grey picture.
// False: damaged or of no known kind, and the picture stays as it was.
[[nodiscard]] bool DecodeTiff(std::span<const uint8_t> bytes, ImageBuffer& picture);

// Grey pictures of 16 or 32 bits, whole or floating-point numbers. False: it is another one.
[[nodiscard]] bool DecodeTiffNumbers(std::span<const uint8_t> bytes, GreyNumbers& picture);
