#pragma once

// The drawn pictures among the built-in textures.

#include <array>
#include <cstdint>

#include "engine/image/image_buffer.h"

// Of 256 x 256 pixels: R, G, B, A.
std::array<uint8_t, 4> PanelPixel(int x, int y);
std::array<uint8_t, 4> CameraIconPixel(int x, int y);
std::array<uint8_t, 4> TagIconPixel(int x, int y);
std::array<uint8_t, 4> LightIconPixel(int x, int y);

// All around: the columns run through the compass, the rows from above to below.
ImageBuffer DrawLandscape();
