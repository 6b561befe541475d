#pragma once

// What operations make of objects and their textures, and how it gets into the scene.

#include <optional>

#include "engine/edit/core/edit.h"

// A number for a new texture. Nothing: all are used.
std::optional<int> FindFreeTexture(const SceneRecord& scene);
Outcome NoFreeTexture();

// Shows the picture as this texture, with a flat bump map. False: it is empty or too large.
[[nodiscard]] bool FillTexture(SceneRecord& scene, int texture, const ImageBuffer& picture);

// The texture's pixels, RGBA, also if they were let go after loading: `loaded` keeps these. Null:
// there is no such texture.
const ImageBuffer* TexturePixels(const SceneRecord& scene, int texture, ImageBuffer& loaded);

// The mesh takes the vertices, faces and keys of its changed copy, and keeps all else.
void TakeGeometry(Object3D& mesh, Object3D& copy);
