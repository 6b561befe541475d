#pragma once

// What bump mapping draws, made from height maps: grey pictures, where 0 is low and 255 high.

#include <cstdint>
#include <span>
#include <vector>

#include "engine/image/image_buffer.h"

// An area of a picture.
struct PictureRect {
    int x = 0;
    int y = 0;
    int width = 0;
    int height = 0;
};

// The part of it that lies inside the picture; may be empty.
PictureRect ClippedToPicture(const PictureRect& rect, const ImageBuffer& picture);
// The smallest one around both.
PictureRect Union(const PictureRect& a, const PictureRect& b);

// These return RGBA pixels of the area, which must lie inside the map. The maps repeat: what lies
// beyond an edge is the other side. An empty area gives no pixels.

// R, G and B are the surface's normal, with 128 for 0; A is the height above 32.
std::vector<uint8_t> BumpToNormalMap(const ImageBuffer& heights, const PictureRect& area);
std::vector<uint8_t> BumpToNormalMap(const ImageBuffer& heights);

// Soft heights, for the two below.
ImageBuffer SoftenedHeights(const ImageBuffer& heights);
// A normal that points straight up, with the height in A.
std::vector<uint8_t> DisplaceMap(const ImageBuffer& softened, const PictureRect& area);
// How open the view is from each pixel to +x, +y, -x and -y: 255 to the horizon. The last one looks
// for lower ground in place of higher; effects expect it so.
std::vector<uint8_t> HorizonMap(const ImageBuffer& softened, const PictureRect& area);

// The slope at each sample of a line whose end joins its beginning. Single steps of a smooth rise
// are spread over the samples between them.
void HeightLineSlopes(std::span<const uint8_t> line, std::span<float> slopes);

// One step of softening. Nothing lies beyond the edges, so they get darker.
void BlurHeights(ImageBuffer& heights);
