#pragma once

// JPEG pictures.

#include <cstdint>
#include <span>

#include "engine/image/image_buffer.h"

// Fills opaque RGBA pixels without hasAlpha; grey pictures stay grey. A picture that its file marks
// as turned, as cameras do, comes upright. False: damaged or of no known kind, and the picture
// stays as it was.
[[nodiscard]] bool DecodeJpeg(std::span<const uint8_t> bytes, ImageBuffer& picture);
