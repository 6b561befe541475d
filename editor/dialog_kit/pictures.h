#pragma once

// The engine's pictures, made fit for dialogs. On any thread.

#include "engine/image/image_buffer.h"
#include "platform/ui/rgba_picture.h"

// Opaque unless it has alpha of its own, and no larger than this on either side.
RgbaPicture PictureForDialog(const ImageBuffer& image, int longestSide);

// Stretched to this size and softened: each pixel is the mean of the 11 x 11 around it, in which it
// counts twenty times. An empty picture gives a black one.
RgbaPicture PaintSmoothedPreview(const ImageBuffer& image, int width, int height);
