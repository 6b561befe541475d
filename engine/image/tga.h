#pragma once

// TGA pictures.

#include <cstdint>
#include <span>

#include "engine/image/image_buffer.h"

// Pictures with an alpha byte for each pixel get hasAlpha; grey ones stay grey. False: damaged or
// of no known kind, and the picture stays as it was.
[[nodiscard]] bool DecodeTga(std::span<const uint8_t> bytes, ImageBuffer& picture);
