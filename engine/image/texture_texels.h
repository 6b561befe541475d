#pragma once

#include "engine/image/image_buffer.h"
#include "engine/math/vectors.h"

// The RGBA pixel at these map coordinates, which repeat. The texture has pixels.
const uint8_t* TexelAt(const ImageBuffer& texture, Vec2 map);
