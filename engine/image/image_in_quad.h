#pragma once

// Drawing a picture into any quadrilateral of another one: a film on a screen in a photographed
// room.

#include <array>

#include "engine/image/image_buffer.h"

struct PixelPlace {
    int x = 0, y = 0;
};

// The corners belong to the source's upper left corner and the next ones clockwise. What lies
// outside the target is cut off. The source covers by its alpha or, in dark mode, by how bright it
// is.
void MapImageToQuad(const std::array<PixelPlace, 4>& corners, ImageBuffer& target,
                    const ImageBuffer& source, bool darkMode);
