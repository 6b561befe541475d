#include "engine/render/textures.h"

#include <algorithm>
#include <bit>
#include <cassert>
#include <cstring>
#include <map>

#include "engine/image/glass_pictures.h"
#include "engine/image/image_buffer.h"
#include "engine/image/texture_slots.h"
#include "engine/render/quad_states.h"
#include "engine/render/render_device.h"

namespace {

bool IsTextureIndex(int index) {
    return index >= 0 && index < textureTableSize;
}

// ---- Smaller versions

// They end where the smaller side has two or three pixels.
int LevelCount(int width, int height, int flags) {
    const auto smallerSide = static_cast<unsigned>(std::min(width, height));
    const auto versions = static_cast<int>(std::bit_width(smallerSide)) - 1;
    return flags & textureMipmaps ? std::max(versions, 1) : 1;
}

// The pixels of the next level that the area has a part in.
GpuRect HalvedArea(const GpuRect& area, int nextWidth, int nextHeight) {
    const int x = area.x / 2;
    const int y = area.y / 2;
    return {x, y, std::min((area.x + area.width) / 2 + 1, nextWidth) - x,
            std::min((area.y + area.height) / 2 + 1, nextHeight) - y};
}

uint32_t LoadPixel(const uint8_t* bytes) {
    uint32_t pixel;
    std::memcpy(&pixel, bytes, 4);
    return pixel;
}

// Half the pixel and half the mean of its neighbours, for two channels at a time: a channel's sum
// fits into 16 bits. Textures are made twice as fast as byte by byte.
uint32_t SmoothPixel(uint32_t pixel, uint32_t left, uint32_t right, uint32_t above,
                     uint32_t below) {
    constexpr uint32_t channels = 0x00FF00FF;
    const auto smooth = [&](int shift) {
        const uint32_t sum = 4 * (pixel >> shift & channels) + (left >> shift & channels) +
                             (right >> shift & channels) + (above >> shift & channels) +
                             (below >> shift & channels);
        return sum / 8 & channels;
    };
    return smooth(0) | smooth(8) << 8;
}

// Fills an area of the next level. Beyond the left and upper edges a pixel is its own neighbour.
void HalveTexturePixels(std::span<const uint8_t> pixels, int width, std::span<uint8_t> next,
                        const GpuRect& area) {
    const size_t rowBytes = size_t{4} * width;
    const size_t nextRowBytes = size_t{4} * (width / 2);
    for (int y = area.y; y < area.y + area.height; y++) {
        const uint8_t* row = pixels.data() + 2 * y * rowBytes;
        const uint8_t* above = y > 0 ? row - rowBytes : row;
        const uint8_t* below = row + rowBytes;
        uint8_t* out = next.data() + y * nextRowBytes;
        for (int x = area.x; x < area.x + area.width; x++) {
            const int i = 8 * x;
            const uint32_t smooth =
                SmoothPixel(LoadPixel(row + i), LoadPixel(row + std::max(i - 4, 0)),
                            LoadPixel(row + i + 4), LoadPixel(above + i), LoadPixel(below + i));
            std::memcpy(out + 4 * x, &smooth, 4);
        }
    }
}

// ---- To the GPU

bool UploadArea(GpuDevice& gpu, GpuTexture& texture, int level, std::span<const uint8_t> pixels,
                const GpuRect& area) {
    const size_t levelRowBytes = size_t{4} * (texture.width >> level);
    const size_t rowBytes = size_t{4} * area.width;
    const uint8_t* first = pixels.data() + area.y * levelRowBytes + size_t{4} * area.x;
    if (rowBytes == levelRowBytes) {
        return gpu.UpdateTexture(texture, level, area, {first, rowBytes * area.height});
    }
    std::vector<uint8_t> packed(rowBytes * area.height);
    for (int y = 0; y < area.height; y++) {
        std::copy_n(first + y * levelRowBytes, rowBytes, packed.data() + y * rowBytes);
    }
    return gpu.UpdateTexture(texture, level, area, packed);
}

// Brings the smaller versions, and what the GPU has, up to date with an area of the full size.
bool UploadChangedArea(GpuDevice& gpu, const TextureSlot& slot, GpuRect area) {
    GpuTexture& texture = *slot.texture;
    TextureLevels& levels = *slot.pixels;
    bool isUploaded = UploadArea(gpu, texture, 0, levels[0], area);
    for (int level = 1; level < texture.levels; level++) {
        area = HalvedArea(area, texture.width >> level, texture.height >> level);
        HalveTexturePixels(levels[level - 1], texture.width >> (level - 1), levels[level], area);
        isUploaded = UploadArea(gpu, texture, level, levels[level], area) && isUploaded;
    }
    return isUploaded;
}

// Makes the texture for the slot's pixels, of which the full size is there. False: it failed, and
// the slot has none.
bool UploadTexture(GpuDevice& gpu, TextureSlot& slot, int width, int height) {
    slot.texture = gpu.CreateTexture(width, height, static_cast<int>(slot.pixels->size()));
    if (slot.texture != nullptr && !UploadChangedArea(gpu, slot, {0, 0, width, height})) {
        slot.texture = nullptr;
    }
    return slot.texture != nullptr;
}

void UpdateOpacity(RenderDevice& device, const TextureSlot& slot, int width) {
    constexpr int nearlyOpaque = 240;
    const std::vector<uint8_t>& pixels = slot.pixels->front();
    *slot.opacity = {.isGlass = IsPictureOfGlass(pixels),
                     .hasPanes = HasClearAreas(pixels, width, glassAlpha),
                     .isSeenThrough = HasClearAreas(pixels, width, nearlyOpaque),
                     .version = ++device.textureOpacityVersion};
}

// Of two rows of pixels.
bool HasOtherOpacity(const uint8_t* a, const uint8_t* b, int count) {
    uint32_t difference = 0;
    for (int i = 0; i < count; i++) {
        difference |= LoadPixel(a + size_t{4} * i) ^ LoadPixel(b + size_t{4} * i);
    }
    return difference >> 24 != 0;
}

bool FillSlot(RenderDevice& device, TextureSlot& slot, int width, int height,
              std::span<const uint8_t> rgba, int dataWidth, int dataHeight, int flags) {
    ImageBuffer picture;
    if (!CreateImage(picture, dataWidth, dataHeight) || rgba.size() < picture.pixels.size()) {
        return false;
    }
    std::copy_n(rgba.begin(), picture.pixels.size(), picture.pixels.begin());
    ImageResizeNearest(picture, width, height);
    if (picture.width != width || picture.height != height) {
        return false;
    }
    slot.pixels = std::make_shared<TextureLevels>(LevelCount(width, height, flags));
    slot.pixels->front() = std::move(picture.pixels);
    for (size_t level = 1; level < slot.pixels->size(); level++) {
        (*slot.pixels)[level].resize(size_t{4} * (width >> level) * (height >> level));
    }
    slot.opacity = std::make_shared<TextureOpacity>();
    UpdateOpacity(device, slot, width);
    return UploadTexture(*device.gpu, slot, width, height);
}

void ReportTexture(RenderDevice& device, int index, int width, int height) {
    ReportMessage(device, "Texture " + std::to_string(index) + " of " + std::to_string(width) +
                              " x " + std::to_string(height) + " pixels can't be shown.");
}

void UseTable(RenderDevice& device, std::shared_ptr<TextureManager>& current,
              std::shared_ptr<TextureManager> table) {
    assert(table != nullptr);
    Flush2DBatch(device); // with the textures that it was queued with
    std::erase_if(device.formerTables, [&current](const std::weak_ptr<TextureManager>& former) {
        return former.expired() || former.lock() == current;
    });
    device.formerTables.push_back(current);
    current = std::move(table);
    current->name.clear();
}

} // namespace

// ---- The device's current table

void CreateTexture(RenderDevice& device, int index, int width, int height,
                   std::span<const uint8_t> rgba, int dataWidth, int dataHeight, int flags) {
    const int largest = GetRenderState(device, cachedMaximumTextureSize);
    const bool addsMipmaps = GetRenderState(device, cachedNewMipmaps) != 0;
    CreateTextureSlot(device, *device.textures, index, std::min(width, largest),
                      std::min(height, largest), rgba, dataWidth, dataHeight,
                      addsMipmaps ? flags | textureMipmaps : flags);
}

void CreateTextureSquare(RenderDevice& device, int index, int size, std::span<const uint8_t> rgba,
                         int dataSize, int flags) {
    CreateTexture(device, index, size, size, rgba, dataSize, dataSize, flags);
}

int CreateTextureNextFree(RenderDevice& device, int size, std::span<const uint8_t> rgba,
                          int dataSize, int flags) {
    int index = 0;
    while (TextureExists(device, index)) {
        index++;
    }
    CreateTextureSquare(device, index, size, rgba, dataSize, flags);
    return TextureExists(device, index) ? index : -1;
}

void ShareTexture(RenderDevice& device, int index, int source) {
    const TextureSlot* shared = GetTextureSlot(*device.textures, source);
    if (shared == nullptr) {
        FreeTexture(device, index);
    } else if (IsTextureIndex(index)) {
        device.textures->slots[index] = *shared;
    }
}

void FreeTexture(RenderDevice& device, int index) {
    FinishScopedQuads(device);
    FreeTextureSlot(*device.textures, index);
}

void FreeAllTextures(RenderDevice& device) {
    FreeAllTextureSlots(*device.textures);
}

bool TextureExists(const RenderDevice& device, int index) {
    return GetTextureSlot(*device.textures, index) != nullptr;
}

void UpdateTextureRectFromData(RenderDevice& device, int index, int x, int y, int w, int h,
                               std::span<const uint8_t> rgba) {
    UpdateTextureRectRGBA(device, *device.textures, index, x, y, w, h, rgba);
}

void SetTextureTable(RenderDevice& device, std::shared_ptr<TextureManager> table) {
    UseTable(device, device.textures, std::move(table));
}

void SetLightmapTable(RenderDevice& device, std::shared_ptr<TextureManager> table) {
    UseTable(device, device.lightmaps, std::move(table));
}

void SetTextureTableName(RenderDevice& device, std::string name) {
    device.textures->name = std::move(name);
}

const std::string& TextureTableName(const RenderDevice& device) {
    return device.textures->name;
}

TextureMaterial* GetTextureMaterial(RenderDevice& device, int index) {
    if (!TextureExists(device, index)) {
        return nullptr;
    }
    std::shared_ptr<TextureMaterial>& material = device.textures->slots[index].material;
    if (material == nullptr) {
        material = std::make_shared<TextureMaterial>();
    }
    return material.get();
}

void ConnectTextureActions(RenderDevice& device, TextureActions& actions) {
    actions.createTexture = [&device](int texture, int width, int height,
                                      std::span<const uint8_t> rgba, bool) {
        CreateTexture(device, texture, width, height, rgba, width, height, 0);
    };
    actions.shareTexture = [&device](int texture, int source) {
        ShareTexture(device, texture, source);
    };
    actions.freeTexture = [&device](int texture) { FreeTexture(device, texture); };
    actions.updateTexture = [&device](int texture, int x, int y, int width, int height,
                                      std::span<const uint8_t> rgba) {
        UpdateTextureRectFromData(device, texture, x, y, width, height, rgba);
    };
}

// ---- Any table

void CreateTextureSlot(RenderDevice& device, TextureManager& table, int index, int width,
                       int height, std::span<const uint8_t> rgba, int dataWidth, int dataHeight,
                       int flags) {
    if (!IsTextureIndex(index) || device.gpu == nullptr) {
        return;
    }
    FinishScopedQuads(device);
    TextureSlot slot;
    if (!FillSlot(device, slot, width, height, rgba, dataWidth, dataHeight, flags)) {
        ReportTexture(device, index, width, height);
        return;
    }
    slot.group = table.name;
    table.slots.resize(textureTableSize);
    table.slots[index] = std::move(slot);
}

void FreeTextureSlot(TextureManager& table, int index) {
    if (GetTextureSlot(table, index) != nullptr) {
        table.slots[index] = {};
    }
}

void FreeAllTextureSlots(TextureManager& table) {
    for (TextureSlot& slot : table.slots) {
        if (table.name.empty() || slot.group == table.name) {
            slot = {};
        }
    }
}

bool KeepReplacedTexture(TextureManager& table, int index) {
    const TextureSlot* slot = GetTextureSlot(table, index);
    return IsTextureIndex(index) &&
           table.replaced.try_emplace(index, slot != nullptr ? *slot : TextureSlot()).second;
}

void PutBackTexture(TextureManager& table, int index) {
    auto kept = table.replaced.extract(index);
    if (!kept.empty() && static_cast<size_t>(index) < table.slots.size()) {
        table.slots[index] = std::move(kept.mapped());
    }
}

void UpdateTextureRectRGBA(RenderDevice& device, TextureManager& table, int index, int x, int y,
                           int w, int h, std::span<const uint8_t> rgba) {
    const TextureSlot* slot = GetTextureSlot(table, index);
    if (slot == nullptr || w <= 0 || h <= 0 || rgba.size() / 4 / w < static_cast<size_t>(h)) {
        return;
    }
    FinishScopedQuads(device);
    const int width = slot->texture->width;
    const int height = slot->texture->height;
    const int left = std::max(x, 0);
    const int top = std::max(y, 0);
    const auto right = static_cast<int>(std::min<int64_t>(int64_t{x} + w, width));
    const auto bottom = static_cast<int>(std::min<int64_t>(int64_t{y} + h, height));
    if (left >= right || top >= bottom) {
        return;
    }
    const GpuRect area = {left, top, right - left, bottom - top};
    bool hasOtherOpacity = false;
    for (int row = top; row < bottom; row++) {
        const uint8_t* from =
            rgba.data() + size_t{4} * ((row - int64_t{y}) * w + (left - int64_t{x}));
        uint8_t* to = slot->pixels->front().data() + size_t{4} * (size_t{1} * row * width + left);
        hasOtherOpacity = hasOtherOpacity || HasOtherOpacity(from, to, area.width);
        std::copy_n(from, size_t{4} * area.width, to);
    }
    if (hasOtherOpacity) {
        UpdateOpacity(device, *slot, width);
    }
    // While there is no GPU, a lost one's textures wait for the next.
    if (device.gpu != nullptr && !UploadChangedArea(*device.gpu, *slot, area)) {
        ReportTexture(device, index, width, height);
    }
}

void RestoreTextures(RenderDevice& device) {
    std::map<const TextureLevels*, std::shared_ptr<GpuTexture>> restored;
    const auto restoreSlot = [&](TextureSlot& slot, int index) {
        if (slot.texture == nullptr) {
            return;
        }
        const int width = slot.texture->width;
        const int height = slot.texture->height;
        const auto found = restored.find(slot.pixels.get());
        if (found != restored.end()) {
            slot.texture = found->second;
        } else if (UploadTexture(*device.gpu, slot, width, height)) {
            restored[slot.pixels.get()] = slot.texture;
        } else {
            ReportTexture(device, index, width, height);
        }
    };
    const auto restore = [&](TextureManager& table) {
        for (int index = 0; TextureSlot & slot : table.slots) {
            restoreSlot(slot, index++);
        }
        for (auto& [index, slot] : table.replaced) {
            restoreSlot(slot, index);
        }
    };
    restore(*device.textures);
    restore(*device.lightmaps);
    for (const std::weak_ptr<TextureManager>& former : device.formerTables) {
        if (const std::shared_ptr<TextureManager> table = former.lock()) {
            restore(*table);
        }
    }
}
