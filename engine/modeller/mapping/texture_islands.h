#pragma once

// The parts of textures that an object really shows. Textures may repeat; then each repeat that is
// shown counts.

#include <functional>
#include <optional>
#include <vector>

#include "engine/image/image_buffer.h"
#include "engine/modeller/mapping/texture_atlas.h"

struct Object3D;

// The picture of a texture number, RGBA; null: it has none.
using PictureOfTexture = std::function<const ImageBuffer*(int texture)>;

// Texels that some faces cover, with a margin around them that filters need.
struct TextureIsland {
    int texture = 0;
    int x = 0, y = 0; // on the texture, which goes on as often as it is repeated
    int width = 0, height = 0;
    ImageBuffer picture; // texels far from all faces have the colours of those near them
};

struct TextureIslands {
    std::vector<TextureIsland> islands;
    std::vector<int> ofFaces; // the island of each face; -1: its texture has no picture
};

enum class IslandGrouping {
    Touching, // faces whose texels lie within 8 texels belong together
    Rows      // so do those that have something between them in a row of texels
};

// Sets the corner maps of the faces to their place on their island's picture, 0 to 1. Nothing: a
// texture repeats too often.
std::optional<TextureIslands> FindTextureIslands(Object3D& object,
                                                 const PictureOfTexture& pictureOf,
                                                 IslandGrouping grouping);

// What the vertices show as the whole texture becomes the part of it that has any alpha.
void FitMappingToOpaqueTexels(Object3D& object, const PictureOfTexture& pictureOf);

// ---- Whole textures, for several objects that will share an atlas

// How often each texture number is repeated by the faces that use it, 0 x 0 where none does. Sets
// the corner maps to the first repeat.
void CountRepeats(Object3D& object, std::vector<PictureSize>& repeatsOf);
