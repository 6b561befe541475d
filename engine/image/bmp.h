#pragma once

// Windows bitmaps.

#include <cstdint>
#include <span>

#include "engine/image/image_buffer.h"

// Fills RGBA pixels without hasAlpha; the A bytes are those of the file, if it has them. False:
// damaged or of no known kind, and the picture stays as it was.
[[nodiscard]] bool DecodeBmp(std::span<const uint8_t> bytes, ImageBuffer& picture);
