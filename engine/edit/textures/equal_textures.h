#pragma once

// Whether a scene has a texture already, so that it needn't be stored again.

#include <optional>
#include <span>
#include <vector>

#include "engine/image/texture_slots.h"

// All that is drawn of a texture. It borrows the pictures.
struct TextureLook {
    const ImageBuffer* picture = nullptr; // null: no slot shows it
    TextureSettings settings;
    const SceneTextureSlot* relief = nullptr; // a free one looks flat; null: any will do
    std::optional<int> storedFlags;           // nothing: any will do
    int likelySlot = -1;                      // is asked first; -1: none is likely
};

// Stored pictures are decoded only if all else is alike.
bool ShowsTexture(const SceneTextures& scene, int slot, const TextureLook& look);

// For each the likely slot or else the first one that shows it; -1: none. Faces without a texture
// show slot 0, so that one has to be likely.
std::vector<int> FindTextures(const SceneTextures& scene, std::span<const TextureLook> looks);
