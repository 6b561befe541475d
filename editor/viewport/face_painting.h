#pragma once

// Fills the marked faces of an object with a colour, in the pictures of their textures.

#include <vector>

#include "engine/image/texture_slots.h"
#include "engine/mesh/object3d.h"

// A part of a texture as it was before, for undo.
struct PaintedRegion {
    int slot = 0;
    int x = 0, y = 0;
    ImageBuffer before;
};

// The pixels keep their alpha. Whoever shows the textures brings them up to date: see
// TextureImageEncodePng.
std::vector<PaintedRegion> PaintSelectedFaces(const Object3D& object, SceneTextures& textures,
                                              const Vec3& colour);
