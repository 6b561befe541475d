#pragma once

// TIFF pictures.

#include <cstdint>
#include <span>

#include "engine/image/image_buffer.h"

// Fills opaque RGBA pixels without hasAlpha. False: damaged or of no known kind, and the picture
// stays as it was.
[[nodiscard]] bool DecodeTiff(std::span<const uint8_t> bytes, ImageBuffer& picture);
