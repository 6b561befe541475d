#pragma once

// Textures that hold single colours: each face has a block of 2 x 2 texels, for those of its three
// corners and one between the second and the third.

#include <array>

#include "engine/image/image_buffer.h"
#include "engine/math/vectors.h"

struct Object3D;

using Colour = std::array<uint8_t, 3>; // R, G, B

class ColourBlocks {
public:
    // Rows have a multiple of 16 blocks, and `spare` more. Nothing is painted: all is white.
    explicit ColourBlocks(int faceCount, int spare = 0);

    // False: there is no room for so many faces.
    bool HasPicture() const { return !picture.pixels.empty(); }
    void Paint(int face, const std::array<Colour, 3>& corners, const Colour& fourth);
    std::array<Vec2, 3> MapOf(int face) const; // the middles of the corners' texels

    ImageBuffer picture;

private:
    void PaintTexel(int x, int y, const Colour& colour);

    int blocksPerRow;
};

// Shows the colours of the vertices (VertexColour) as this texture, to which the faces are mapped.
// An empty picture: there are too many faces, and nothing changed.
ImageBuffer BakeVertexColours(Object3D& object, int texture, int spare = 0);
