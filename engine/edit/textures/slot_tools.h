#pragma once

// What the dialog "Textures" does with a texture and its height map, the bump map of the same slot.
// Every change of pixels drops the stored copies, so what is saved is what is seen.

#include "engine/edit/core/edit.h"
#include "engine/image/texture_slots.h"

struct SceneRecord;

// ---- Slots

// The first free one becomes a white square; nothing: none is free.
std::optional<int> CreateBlankTexture(SceneRecord& scene, int size = 1024);
Outcome CreateNewTexture(Edit& edit);
Outcome EraseTexture(Edit& edit, int slot);
// The textures from this one to the next free slot move up by one, and it becomes a white one.
Outcome InsertTextureSlot(Edit& edit, int slot);
// The texture moves to a free slot, and all that shows it follows.
Outcome AssignTextureNumber(Edit& edit, int slot, int number);
// What shows the texture shows the one with this number.
Outcome ReplaceTextureNumber(Edit& edit, int slot, int number);

// ---- Pictures

// Reads the file on another thread. A height map of another size is stretched to the new picture's.
struct TextureFile {
    std::string path;
    int slot = 0;
    TextureSettings settings = {};
};
Outcome LoadTextureFile(Edit& edit, const TextureFile& file);
// The file's brightness becomes the heights.
Outcome LoadBumpFile(Edit& edit, const std::string& path, int slot);
// Heights as such files give them: a grey picture, stretched to multiples of 128. Files of unknown
// kinds are raw ones: width and height as int32, up to 1,024 each, and a byte for each height. Maps
// in metres are stretched from their lowest to their highest place.
// False: it can't be read, and the picture stays as it was.
[[nodiscard]] bool LoadHeightFile(std::string_view path, ImageBuffer& heights);

Outcome SetTextureSettings(Edit& edit, int slot, const TextureSettings& settings);
// 0, or 1: it is fog, or 2: light shines through it.
Outcome SetTextureMode(Edit& edit, int slot, int mode);
// Of the two, the smaller square one keeps its size: the heights if they are a square.
Outcome FitTextureToBump(Edit& edit, int slot);

// PNG files in the folder under the next free number.
Outcome DumpTexture(Edit& edit, int slot, const std::string& folder);
Outcome DumpBumpMap(Edit& edit, int slot, const std::string& folder);

// ---- Stored copies. They replace those that the texture and its height map have.

constexpr int jp2Rates[] = {20, 10, 7, 5}; // percent of the plain size
Outcome PackSlotToJp2(Edit& edit, int slot, int rate);
Outcome PackSlotToPng(Edit& edit, int slot);
// Give one slot its copy; for all of them on many threads. The heights are a slot of their own.
void StoreAsJp2(SceneTextureSlot& slot, int rate);
void StoreAsPng(SceneTextureSlot& slot);

// ---- Objects

// The current object, seen from above, becomes the height map.
Outcome BumpFromObject(Edit& edit, int slot);

struct BumpGrid {
    int slot = 0;
    int side = 32;           // vertices
    int cut = 0;             // depths below it, up to 255, become 0
    float scale = 1.0f / 64; // how far up a depth goes; below 0: down
};
// A world object of which each vertex lies where the mean depth of the heights around it, 0 for
// white, puts it.
Outcome BumpToObject(Edit& edit, const BumpGrid& grid);
