#pragma once

// Puts many pictures into one texture, and moves the map of their faces there:
//
//     const auto layout = PackRectangles(sizes);      // where each picture goes
//     ImageBuffer atlas = MakeAtlasPicture(*layout);
//     CopyIntoAtlas(picture, *layout, i, atlas, AtlasBorder::Stretched);
//     RemapUvsToPackedAtlas(object, *layout, pictureOfFace, texture);
//
// Every picture has a border of its own colours around it, so that its neighbours don't bleed in
// where the texture is drawn smaller.

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "engine/image/image_buffer.h"
#include "engine/math/vectors.h"

struct Object3D;
struct ObjectFace;

constexpr int maximumAtlasSide = 16384; // what graphics cards take

struct PictureSize {
    int width = 0, height = 0;
};

// Where a picture lies, in pixels, without its border. A turned one is transposed: its columns are
// rows there, and width and height are those of the place.
struct PackedRectangle {
    int x = 0, y = 0, width = 0, height = 0;
    bool turned = false;
};

struct AtlasLayout {
    int width = 0, height = 0;
    int border = 0;
    std::vector<PackedRectangle> rectangles; // one for each size, in their order
};

struct PackOptions {
    int border = 4;      // pixels around each picture; a single one that fills the atlas has none
    int alignment = 128; // both sides of the atlas are multiples of it
    int maximumSide = maximumAtlasSide;
};

// Packs along a skyline; nothing overlaps. Sizes of 0 count as 1. Nothing: they don't fit into the
// largest atlas, or there are none.
std::optional<AtlasLayout> PackRectangles(std::span<const PictureSize> sizes,
                                          const PackOptions& options = {});

// Transparent black. Empty: there is no memory for it.
ImageBuffer MakeAtlasPicture(const AtlasLayout& layout, bool grey = false);

enum class AtlasBorder {
    Stretched, // repeats the picture's outermost pixels
    Wrapped    // goes on with its other side, as textures do that repeat
};
// Copies a picture to its place, with its border; both are grey or neither. A picture that is
// smaller than its place is repeated there. Pictures of different places may be copied at the same
// time.
void CopyIntoAtlas(const ImageBuffer& picture, const AtlasLayout& layout, int rectangle,
                   ImageBuffer& atlas, AtlasBorder border);

// The place of a point of a picture, 0 to 1, on the map of the atlas.
Vec2 MapInAtlas(const AtlasLayout& layout, int rectangle, Vec2 map);

// Moves the corner maps of the faces from their picture into the atlas, gives the vertices these
// coordinates, and the faces this texture. pictureOfFace has a rectangle for each face; -1: it
// stays as it is. Set the corner maps before, with CopyVertexMapsToFaces if need be.
void RemapUvsToPackedAtlas(Object3D& object, const AtlasLayout& layout,
                           std::span<const int> pictureOfFace, int texture);
// Where the faces' tags number the pictures from 1.
std::vector<int> PicturesByTag(const Object3D& object);

// Moves the corner maps of a face by whole repeats, so that they begin between 0 and 1. Returns how
// many repeats of its texture it then reaches over, at least 1 x 1; coordinates that are no numbers
// become 0.
PictureSize MoveToFirstRepeat(ObjectFace& face);
