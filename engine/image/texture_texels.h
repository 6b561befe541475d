#pragma once

#include <array>

#include "engine/image/image_buffer.h"
#include "engine/math/vectors.h"

// The RGBA pixel at these map coordinates, which repeat. The texture has pixels.
const uint8_t* TexelAt(const ImageBuffer& texture, Vec2 map);

// One pixel wide, and without its end. What lies outside is left out, and alpha stays.
void DrawPixelLine(ImageBuffer& picture, int x0, int y0, int x1, int y1,
                   const std::array<uint8_t, 3>& colour);
void DrawBlackLine(ImageBuffer& picture, int x0, int y0, int x1, int y1);
