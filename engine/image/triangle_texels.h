#pragma once

// How much of the part of a texture that a face's map cuts out is transparent. The map coordinates
// are those of the face's vertices, and repeat.

#include <array>

#include "engine/image/image_buffer.h"
#include "engine/math/vectors.h"

using MapTriangle = std::array<Vec2, 3>;

// A triangle within one row of the texture covers no texel. A texture without pixels counts as
// transparent only for UvTriangleFullyTransparent.

// Any texel's alpha is below 16.
bool UvTriangleHasTransparentTexels(const ImageBuffer& texture, const MapTriangle& map);
// More than this part of the texels has an alpha below 16.
bool UvTriangleTransparentShareExceeds(const ImageBuffer& texture, const MapTriangle& map,
                                       float share);
// No texel's alpha is above 16.
bool UvTriangleFullyTransparent(const ImageBuffer& texture, const MapTriangle& map);
// It isn't within one row, and the texture has pixels.
bool UvTriangleCoversTexels(const ImageBuffer& texture, const MapTriangle& map);
