#pragma once

// Other textures for an object whose shape stays.

#include <array>
#include <memory>
#include <span>

#include "engine/modeller/remeshing/surface_colours.h"

// The colours at the corners of a face, as its vertices' map shows them.
using CornerColours = std::array<TexelColour, 3>;
std::vector<CornerColours> FindCornerColours(const Object3D& object,
                                             const PictureOfTexture& pictureOf);

enum class ColourMixing {
    Mean,      // of the face's colour and the texel
    Brightness // the face's colour, as bright as the texel
};
// The texture with the colours painted over it where the object's map has the faces. What comes out
// with a channel that is wholly dark keeps the texel.
ImageBuffer PaintCornerColours(const Object3D& object, std::span<const CornerColours> colours,
                               const ImageBuffer& texture, ColourMixing mixing);

// The faces in the order of their textures, and those of each texture with vertices of their own.
// Null: the object has no faces.
std::unique_ptr<Object3D> RegroupFacesByTexture(const Object3D& object);
