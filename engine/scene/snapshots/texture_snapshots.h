#pragma once

// What a snapshot holds of textures and bump maps. Pixels are shared with the scene and never
// compared: whoever writes them gets a picture of his own first.

#include <vector>

#include "engine/image/texture_slots.h"

struct SceneRecord;

struct TexturesSnapshot {
    std::vector<KeptTextureSlot> textures = std::vector<KeptTextureSlot>(textureSlotCount);
    std::vector<KeptTextureSlot> bumps = std::vector<KeptTextureSlot>(textureSlotCount);
};

TexturesSnapshot TakeTextures(const SceneTextures& scene);
// The slots that differ. Decoding a stored copy or making one changes nothing.
std::vector<int> CompareTextures(const TexturesSnapshot& before, const TexturesSnapshot& after);
// To a scene that no device shows.
void CopyTextures(SceneTextures& scene, const TexturesSnapshot& wanted);
// The pictures that the snapshot alone holds.
size_t OwnBytes(const TexturesSnapshot& snapshot, const TexturesSnapshot& other);
// The device follows.
void RestoreTextures(SceneRecord& scene, const TexturesSnapshot& wanted);

// Quick where they are shared.
bool AreSameBytes(const SharedBytes& a, const SharedBytes& b);
