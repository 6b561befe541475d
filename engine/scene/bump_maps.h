#pragma once

// The device textures that give a texture its relief, made from the heights of its bump slot: the
// normal map and, while the scene's bumpMode is on, the displace and horizon maps. The texture's
// pre-lit copy is renewed with them.

#include "engine/image/height_maps.h"

struct SceneRecord;

// The heights are the slot's own or its preview. Empty ones free the textures.
void SetBumpMapFromHeights(SceneRecord& scene, int slot, const ImageBuffer& heights);

// After painting: renews this area of the textures, which show all of the slot's heights. The area
// may be partly outside. To look right around it, it must be larger than what was painted by ten
// pixels on each side.
void UpdateBumpRect(SceneRecord& scene, int slot, const PictureRect& rect);
