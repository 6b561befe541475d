#pragma once

// Fewer and smaller textures.

#include "engine/edit/textures/slot_edits.h"

struct SceneRecord;

// ---- Unused and equal ones

// Deletes the textures and bump maps that nothing shows. Asks first when scripts choose textures by
// variables.
Outcome SuppressUnusedTextures(Edit& edit);
// Their numbers run from 0 without gaps, in the same order.
Outcome ReorderTextures(Edit& edit);
// What shows a texture and bump map that equal those of the slot shows it from now on, and they are
// deleted.
Outcome MergeDuplicateTextures(Edit& edit, int slot);

// Each texture that anything shows gets its normal map as a texture behind it, and the scene takes
// normal maps from there.
Outcome SeparateNormalMaps(Edit& edit);

// ---- Smaller ones

struct SizeLimit {
    int side = 4096;
    bool onlySelected = false; // textures of the current object; else all
    bool isHalving = false;    // a longer side is halved once, and not cut to the limit
};
Outcome LimitTextureSizes(Edit& edit, const SizeLimit& limit);

// Removes these rows from the top of a texture, and what maps it moves along.
Outcome TruncateTexture(Edit& edit, int slot, int rows);

// ---- Stored copies of all textures and bump maps, as long work. 0: PNG files; else JPEG 2000
// files of about so many percent of the plain size.
Outcome PackAllTextures(Edit& edit, int jp2Rate);

// ---- Colours

// All textures glow in this colour; its parts are in quarters, up to 15.
Outcome SetAllGlow(Edit& edit, int red, int green, int blue);
// Fills what is black in the one texture that the current object has from the colours around it.
Outcome RepairComposedTexture(Edit& edit);
