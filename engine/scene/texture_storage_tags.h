#pragma once

// What the texts of added objects say about the textures of their faces: "TEXTURE COMPRESSED" and
// "BUMP COMPRESSED" show large ones by small previews, and scripts may not read or write the pixels
// of others.

#include <string>

struct Object3D;
struct SceneRecord;

// Asks for it, for when the textures are decoded. The first object that asks for something gets it.
void ApplyTextureStorageTags(SceneRecord& scene, const std::string& text, const Object3D& mesh);

// After texts or faces of added objects have changed: the textures are shown as all texts ask for
// now.
void ApplyAddedTextureStorageModes(SceneRecord& scene);
