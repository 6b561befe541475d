#pragma once

// Giving textures other numbers: whatever names a slot in a scene follows.

#include <array>

#include "engine/image/texture_slots.h"

struct SceneRecord;

// The new number of each slot's texture.
using TextureNumbers = std::array<int, textureSlotCount>;
TextureNumbers SameTextureNumbers();

// Changes the numbers in faces (also of an object's other versions), plants, lamps with a picture
// and settings. The slots themselves stay.
void RenumberTextures(SceneRecord& scene, const TextureNumbers& numbers);

// Exchanges all that the two slots hold, their height maps included. See ShowMovedSlot.
void SwapTextureSlots(SceneRecord& scene, int a, int b);
// Makes the device's textures of a slot that got another's pictures, or none.
void ShowMovedSlot(SceneRecord& scene, int slot);
