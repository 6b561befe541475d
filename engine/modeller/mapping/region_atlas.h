#pragma once

// Gives every region of an object a place of its own on the map, as baked and painted textures need
// it. Regions keep a margin of half a texel of a lightmap tile to their places' borders, or a wider
// one, of which large places have room.
//
// Both operations map all faces, give vertices that regions share a copy for each, and clear the
// tags and marks.

#include "engine/image/image_buffer.h"
#include "platform/basics/random.h"

struct Object3D;

// Around regions that are painted on a texture of 1024 texels a side: brushes and filters also take
// texels beside them.
constexpr float paintingMargin = 1.5f / 1024;

// Flat regions, which keep their proportions. Where all are squares, those above the mean size get
// twice the side, and those above twice the mean four times; else all have the same scale. Only
// where they are too many for that are they stretched into squares.
void MapRegionsToAtlas(Object3D& object, float margin = 0);

// Smooth regions, all of one size. Returns a picture of 2048 x 2048 pixels that shows each of them
// in a random colour, on white; an empty one when there is no memory for it.
ImageBuffer MapSmoothRegionsToAtlas(Object3D& object, RandomGenerator& random);
