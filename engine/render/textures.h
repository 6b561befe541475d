#pragma once

// Textures by number. A table holds up to 4,096 of them; scenes have tables of their own, and the
// device draws from one table of textures and one of lightmap pages at a time.

#include <cstdint>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "engine/math/vectors.h"
#include "platform/gpu/gpu.h"

struct RenderDevice;
struct TextureActions; // engine/image

constexpr int textureTableSize = 4096;

// How a texture's surface looks.
struct TextureMaterial {
    int power = 20; // of its shine
};

// RGBA rows without gaps: the full size, then each smaller version.
using TextureLevels = std::vector<std::vector<uint8_t>>;

// What shines through a texture.
struct TextureOpacity {
    bool isGlass = false;       // see IsPictureOfGlass
    bool hasPanes = false;      // parts of it are such glass, as in a window with its frame
    bool isSeenThrough = false; // parts of it are not quite opaque
    uint64_t version = 0;       // a new one of the device whenever an A byte changes
};

// Slots can share a texture with its pixels.
struct TextureSlot {
    std::shared_ptr<GpuTexture> texture; // null: the slot is empty
    std::shared_ptr<TextureLevels> pixels;
    std::shared_ptr<TextureOpacity> opacity;
    std::shared_ptr<TextureMaterial> material; // null until it is asked for
    std::string group;                         // the table's name when the slot was filled
};

struct TextureManager {
    std::vector<TextureSlot> slots; // none, or textureTableSize
    std::string name;               // of the group that new textures belong to
    // What a game has put textures of its own in the place of, by number.
    std::map<int, TextureSlot> replaced;
};

// Flags of new textures.
constexpr int textureMipmaps = 16; // with smaller versions

// ---- The device's current table. Numbers that no table has are ignored, and so is data that is
// too short. Textures larger than the device can have are made smaller.

// The data is stretched to the texture's size.
void CreateTexture(RenderDevice& device, int index, int width, int height,
                   std::span<const uint8_t> rgba, int dataWidth, int dataHeight, int flags);
void CreateTextureSquare(RenderDevice& device, int index, int size, std::span<const uint8_t> rgba,
                         int dataSize, int flags);
// At the lowest free number, which is returned; -1: the table is full, or it failed.
int CreateTextureNextFree(RenderDevice& device, int size, std::span<const uint8_t> rgba,
                          int dataSize, int flags);
// The slot shows the source's texture, and keeps it when the source goes.
void ShareTexture(RenderDevice& device, int index, int source);
void FreeTexture(RenderDevice& device, int index);
// All of them; while the table has a name, only those of this group.
void FreeAllTextures(RenderDevice& device);
bool TextureExists(const RenderDevice& device, int index);
// Rows of w pixels. What lies outside the texture is left out. Costs as much as the rectangle.
void UpdateTextureRectFromData(RenderDevice& device, int index, int x, int y, int w, int h,
                               std::span<const uint8_t> rgba);

// Make a table the current one and clear its name.
void SetTextureTable(RenderDevice& device, std::shared_ptr<TextureManager> table);
void SetLightmapTable(RenderDevice& device, std::shared_ptr<TextureManager> table);
void SetTextureTableName(RenderDevice& device, std::string name);
const std::string& TextureTableName(const RenderDevice& device);

// Made when it is first asked for; null: the slot is empty.
TextureMaterial* GetTextureMaterial(RenderDevice& device, int index);

// Lets a scene's texture slots show their pictures on this device, which must outlive them.
void ConnectTextureActions(RenderDevice& device, TextureActions& actions);

// ---- Any table

// Null: the slot is empty, or there is none of this number.
inline const TextureSlot* GetTextureSlot(const TextureManager& table, int index) {
    const bool exists = index >= 0 && static_cast<size_t>(index) < table.slots.size() &&
                        table.slots[index].texture != nullptr;
    return exists ? &table.slots[index] : nullptr;
}

void CreateTextureSlot(RenderDevice& device, TextureManager& table, int index, int width,
                       int height, std::span<const uint8_t> rgba, int dataWidth, int dataHeight,
                       int flags);
void FreeTextureSlot(TextureManager& table, int index);
void FreeAllTextureSlots(TextureManager& table);

// Before a game replaces a texture: the first call for a number keeps what is there. False: it was
// kept already, or no table has this number.
bool KeepReplacedTexture(TextureManager& table, int index);
// Without effect on what wasn't kept.
void PutBackTexture(TextureManager& table, int index);
void UpdateTextureRectRGBA(RenderDevice& device, TextureManager& table, int index, int x, int y,
                           int w, int h, std::span<const uint8_t> rgba);

// After the GPU was lost: makes the textures of all tables that the device ever had anew, from
// their pixels. Textures that slots share are shared again.
void RestoreTextures(RenderDevice& device);
