#pragma once

// Which textures are those of window panes.

#include <cstdint>
#include <span>

// Whether more than half of the light shines through all of it, unlike through leaves and fences.
// Looks at some of the RGBA pixels.
bool IsPictureOfGlass(std::span<const uint8_t> pixels);
