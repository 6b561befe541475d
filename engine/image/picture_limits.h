#pragma once

// How large the pictures of a project may be when it is loaded.

#include "engine/image/image_buffer.h"

// Flags of a load. A limit applies to pictures with both sides above it, and the last of those that
// apply holds. It is twice as large for pictures with both sides above 2,048.
constexpr unsigned limitPicturesTo128 = 0x1000;
constexpr unsigned limitPicturesTo256 = 0x100;
constexpr unsigned limitPicturesTo512 = 0x800;
// In place of a limit, halves pictures with both sides above 256.
constexpr unsigned halvePictures = 0x40000;

// Large pictures can be shown by a square preview of this size.
constexpr int previewSize = 512;

// Makes the picture smaller if the flags ask for it. Limited pictures become square.
void DownscaleImage(ImageBuffer& picture, unsigned loadFlags);
// The same to a given size, no side of which is larger than the picture's.
void ReduceImage(ImageBuffer& picture, int width, int height);
