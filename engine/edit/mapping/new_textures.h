#pragma once

// What operations make of objects and their textures, and how it gets into the scene.

#include <optional>

#include "engine/edit/core/edit.h"
#include "engine/modeller/mapping/texture_atlas.h"

struct Object3D;
struct SceneRecord;

// A number for a new texture. Nothing: all are used.
std::optional<int> FindFreeTexture(const SceneRecord& scene);
Outcome NoFreeTexture();

// Shows the picture as this texture, with a flat bump map. False: it is empty or too large.
[[nodiscard]] bool FillTexture(SceneRecord& scene, int texture, const ImageBuffer& picture);

// A part of a texture that went into an atlas: the pixel at its upper left corner.
struct TexturePart {
    int texture = 0, x = 0, y = 0;
};
// The bump maps of these textures become that of the atlas, unless all are flat. One part for each
// rectangle.
void PackHeights(SceneRecord& scene, int texture, const AtlasLayout& layout,
                 std::span<const TexturePart> parts);
