#pragma once

// Simplifies a mesh by joining the vertices that lie close together.

#include "engine/image/image_buffer.h"
#include "engine/modeller/mapping/texture_islands.h"

struct Object3D;

// Vertices in the same of 256 x 256 x 256 cells over the object's box become the first of them. The
// faces that lose one show their corners' old colours as a new texture, which is returned; empty:
// none did, or there are too many, and the mesh is as it was.
ImageBuffer TopologizeObject(Object3D& object, const PictureOfTexture& pictureOf, int texture);
