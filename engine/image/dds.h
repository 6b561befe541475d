#pragma once

// DirectDraw surfaces: the packed and plain texture layouts that graphics cards take.

#include <cstdint>
#include <span>

#include "engine/image/image_buffer.h"

// Fills RGBA pixels with hasAlpha from the largest mip-map level, or the first slice of a volume.
// False: damaged, a cube map or of no known layout, and the picture stays as it was.
[[nodiscard]] bool DecodeDds(std::span<const uint8_t> bytes, ImageBuffer& picture);
