#pragma once

// The second copy of a texture, with changed colours, that the glow passes draw.

#include <cstdint>
#include <vector>

#include "engine/image/image_buffer.h"

// Returns the changed RGBA pixels; empty for mode 0: the picture serves as it is. Modes 1 and 2
// darken all but the brightest colours, mode 1 more so. Mode 3 multiplies the channels by gains in
// quarters: param holds those of red, green and blue in four bits each, red lowest.
std::vector<uint8_t> ConvertImageGamma(const ImageBuffer& picture, uint16_t param, uint8_t mode);
