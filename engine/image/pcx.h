#pragma once

// PCX pictures.

#include <cstdint>
#include <span>

#include "engine/image/image_buffer.h"

// Fills RGBA pixels with hasAlpha; they are opaque unless the file has a plane for alpha. False:
// damaged or of no known kind, and the picture stays as it was.
[[nodiscard]] bool DecodePcx(std::span<const uint8_t> bytes, ImageBuffer& picture);
