#pragma once

// Which textures are those of window panes.

#include <cstdint>
#include <span>

constexpr int glassAlpha = 128; // from here on it hides more than it shows

// Whether more than half of the light shines through all of it, unlike through leaves and fences.
// Looks at some of the RGBA pixels.
bool IsPictureOfGlass(std::span<const uint8_t> pixels);
// Whether all of it shines through, if only a little, but can be seen.
bool IsNowhereOpaque(std::span<const uint8_t> pixels);

// Whether parts of it can be seen, but have less alpha than the limit: areas, such as the panes in
// a window's picture, not just the soft edges of leaves.
bool HasClearAreas(std::span<const uint8_t> pixels, int width, int limit);
