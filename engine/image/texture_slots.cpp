#include "engine/image/texture_slots.h"

#include <algorithm>
#include <utility>

#include "engine/image/glow.h"
#include "engine/image/jp2.h"
#include "engine/image/picture_files.h"
#include "engine/image/picture_shapes.h"
#include "engine/image/png.h"
#include "engine/image/png_copies.h"
#include "engine/image/slot_pictures.h"
#include "engine/io/delta_blocks.h"
#include "platform/jobs/jobs.h"

struct PngEncoding {
    CopyOnWrite<ImageBuffer> picture;
    SharedBytes png;
    Job job; // last: it ends before what it uses
};

namespace {

// Each one at work may be the last to hold its picture: that of a slot that was filled again.
constexpr size_t maximumEncodings = textureSlotCount;

constexpr int placeholderSize = 256;

// Makes the slot's PNG copy of its pixels.
void TextureImageStorePng(SceneTextures& textures, SceneTextureSlot& slot) {
    slot.jp2Data.clear();
    slot.storedForm = 0;
    slot.pngEncoding = nullptr;
    if (!textures.threadedPngEncoding) {
        slot.encodedData = EncodeStoredPicture(*slot.picture.Held());
        return;
    }
    slot.encodedData.clear();
    if (textures.pngEncodings.size() == maximumEncodings) {
        textures.pngEncodings.front()->job.Join();
        textures.pngEncodings.pop_front();
    }
    const auto encoding = std::make_shared<PngEncoding>();
    encoding->picture = slot.picture.Held();
    encoding->job = StartLaterJob([&encoding = *encoding](JobControl& control) {
        if (!control.cancelled) { // nobody is left who wants it
            encoding.png = EncodeStoredPicture(*encoding.picture);
        }
    });
    slot.pngEncoding = encoding;
    textures.pngEncodings.push_back(encoding);
}

// Replaces what the slot held.
bool FillSlot(SceneTextures& textures, int slot, ImageBuffer picture,
              const TextureSettings& settings) {
    if (!IsTextureSlot(slot) || picture.pixels.empty()) {
        return false;
    }
    ExpandGreyImage(picture);
    // Before the encoder shares the pixels: they would be copied for it.
    const bool hasAlpha = picture.hasAlpha;
    if (!hasAlpha) {
        FillImageAlpha(picture, AlphaOfOpacity(settings.opacity));
    }
    SceneTextureSlot filled;
    filled.picture = std::move(picture);
    filled.used = true;
    filled.storedFlags = textures.textureSlots[slot].storedFlags; // fog stays fog
    textures.textureSlots[slot] = std::move(filled);
    TextureImageStorePng(textures, textures.textureSlots[slot]);
    TextureImageUpload(textures, slot, settings, hasAlpha);
    return true;
}

// Replaces a texture of the device by pixels of the picture's size.
void ShowPixels(const TextureActions& actions, int texture, const ImageBuffer& picture,
                std::span<const uint8_t> rgba, bool hasAlpha) {
    if (actions.freeTexture) {
        actions.freeTexture(texture);
    }
    if (actions.createTexture) {
        actions.createTexture(texture, picture.width, picture.height, rgba, hasAlpha);
    }
}

// The index of the largest of three channels; -1: none is larger than both others.
int DominantChannel(const std::array<int, 3>& colour) {
    for (int i = 0; i < 3; i++) {
        if (colour[i] > colour[(i + 1) % 3] && colour[i] > colour[(i + 2) % 3]) {
            return i;
        }
    }
    return -1;
}

// Moves on to a colour that looks different from the last one.
void AdvancePlaceholderColour(SceneTextures& textures) {
    const std::array<int, 3> old = textures.placeholderColour;
    const int red = (old[1] + old[0] / 3 + 37) % 85;
    const int green = (old[2] + red + 7) % 85;
    const int blue = NextRandom(textures.placeholderRandom) % 85;
    textures.placeholderColour = {red, green, blue};
    if (DominantChannel(old) == DominantChannel(textures.placeholderColour)) {
        textures.placeholderColour = {green, blue, red};
    }
}

} // namespace

TextureSettings TextureSettingsOf(const SceneTextureSlot& slot) {
    return {slot.opacity, slot.glowMode, slot.glowParam & 15, slot.glowParam >> 4 & 15,
            slot.glowParam >> 8 & 15};
}

uint8_t AlphaOfOpacity(int opacity) {
    return static_cast<uint8_t>(std::clamp(opacity, 0, 100) * 255 / 100);
}

bool HasPlainAlpha(const SceneTextureSlot& texture) {
    const CopyOnWrite<ImageBuffer> picture = SlotPixels(texture);
    const std::vector<uint8_t>& pixels = picture->pixels;
    const uint8_t plainAlpha = AlphaOfOpacity(texture.opacity);
    for (size_t i = 3; i < pixels.size(); i += 4) {
        if (pixels[i] != plainAlpha) {
            return false;
        }
    }
    return true;
}

int CountTextureSlots(const SceneTextures& textures) {
    const auto free = std::find_if(textures.textureSlots.begin(), textures.textureSlots.end(),
                                   [](const SceneTextureSlot& slot) { return !slot.used; });
    return static_cast<int>(free - textures.textureSlots.begin());
}

bool TextureImageLoad(SceneTextures& textures, int slot, std::string_view path,
                      const TextureSettings& settings) {
    ImageBuffer picture;
    const bool read = IsPictureExtension(path) ? LoadImageByExtension(path, picture, 0)
                                               : LoadPngFile(path, picture, 0);
    if (!read) {
        return false;
    }
    ImageResizeToMultipleOf128(picture);
    return FillSlot(textures, slot, std::move(picture), settings);
}

int TextureImageAddFile(SceneTextures& textures, std::string_view path,
                        const TextureSettings& settings) {
    const int slot = CountTextureSlots(textures);
    const bool added = path == "BLENDER" ? TextureImagePlaceholder(textures, slot, settings)
                                         : TextureImageLoad(textures, slot, path, settings);
    return added ? slot : -1;
}

bool TextureImageFromPixels(SceneTextures& textures, int slot, std::span<const uint8_t> rgba,
                            int width, int height, const TextureSettings& settings) {
    ImageBuffer picture;
    if (!CreateImage(picture, width, height) || rgba.size() < picture.pixels.size()) {
        return false;
    }
    std::copy_n(rgba.begin(), picture.pixels.size(), picture.pixels.begin());
    picture.hasAlpha = true;
    ImageResizeToMultipleOf128(picture);
    return FillSlot(textures, slot, std::move(picture), settings);
}

bool TextureImageSet(SceneTextures& textures, int slot, const ImageBuffer& picture,
                     const TextureSettings& settings) {
    return FillSlot(textures, slot, picture, settings);
}

bool TextureImagePlaceholder(SceneTextures& textures, int slot, const TextureSettings& settings) {
    ImageBuffer picture;
    if (!IsTextureSlot(slot) || !CreateImage(picture, placeholderSize, placeholderSize)) {
        return false;
    }
    const std::array<int, 3> colour = textures.placeholderColour;
    AdvancePlaceholderColour(textures);
    uint8_t* pixel = picture.pixels.data();
    for (int y = 0; y < placeholderSize; y++) {
        for (int x = 0; x < placeholderSize; x++) {
            const int brightness = 2 + (x / 32 + y / 32) % 2;
            for (const int channel : colour) {
                *pixel++ = static_cast<uint8_t>(brightness * channel);
            }
            *pixel++ = 255;
        }
    }
    return FillSlot(textures, slot, std::move(picture), settings);
}

bool TextureImageBlank(SceneTextures& textures, int slot, int size) {
    ImageBuffer picture;
    if (!CreateImage(picture, size, size)) {
        return false;
    }
    std::fill(picture.pixels.begin(), picture.pixels.end(), 255);
    if (!FillSlot(textures, slot, std::move(picture), {})) {
        return false;
    }
    textures.textureSlots[slot].generated = true;
    return true;
}

ImageBuffer& EditSlotPixels(SceneTextureSlot& slot) {
    if (slot.picture.HoldsPixels()) {
        slot.pngEncoding = nullptr; // its copy would be out of date
    } else {
        FinishPngEncoding(slot);
    }
    if (const CopyOnWrite<ImageBuffer> picture = SlotPixels(slot); !picture->pixels.empty()) {
        slot.picture = picture;
        slot.encodedData.clear();
        slot.jp2Data.clear();
        slot.storedForm = 0;
        slot.glowPixels.clear();
        slot.normalMap = {};
    }
    return slot.picture.EditHeld();
}

void TextureImageUpload(SceneTextures& textures, int slot, const TextureSettings& settings,
                        bool hasAlpha) {
    if (!IsTextureSlot(slot) || !textures.textureSlots[slot].picture.HoldsPixels()) {
        return;
    }
    SceneTextureSlot& texture = textures.textureSlots[slot];
    if (texture.picture->hasAlpha != hasAlpha) {
        texture.picture.EditHeld().hasAlpha = hasAlpha;
    }
    texture.opacity = static_cast<uint8_t>(std::clamp(settings.opacity, 0, 100));
    texture.glowMode = static_cast<uint8_t>(settings.glowMode);
    texture.glowParam = static_cast<uint16_t>(std::clamp(settings.red, 0, 15) |
                                              std::clamp(settings.green, 0, 15) << 4 |
                                              std::clamp(settings.blue, 0, 15) << 8);
    texture.glowPixels.clear(); // prepared with other settings
    if (!hasAlpha && !HasPlainAlpha(texture)) {
        FillImageAlpha(texture.picture.EditHeld(), AlphaOfOpacity(texture.opacity));
    }

    ShowSlotTexture(textures, slot, *texture.picture.Held());
    if (textures.glowTextures) {
        ShowSlotGlow(textures, slot, *texture.picture.Held());
    }
    if (textures.textureActions.textureSlotsChanged) {
        textures.textureActions.textureSlotsChanged();
    }
}

bool TextureImageUploadStored(SceneTextures& textures, int slot, const TextureSettings& settings,
                              bool forceOpacity) {
    if (!IsTextureSlot(slot)) {
        return false;
    }
    SceneTextureSlot& texture = textures.textureSlots[slot];
    FinishPngEncoding(texture);
    const uint8_t alpha = AlphaOfOpacity(settings.opacity);
    ImageBuffer picture;
    const bool stored = !texture.encodedData.empty() || !texture.jp2Data.empty();
    if (!stored && texture.picture.HoldsPixels()) {
        picture = *texture.picture.Held();
    } else if (!LoadStoredPicture(texture, alpha, picture)) {
        return false;
    }
    if (forceOpacity) {
        FillImageAlpha(picture, alpha);
    }
    const bool hasAlpha = picture.hasAlpha;
    texture.picture = std::move(picture);
    TextureImageUpload(textures, slot, settings, hasAlpha);
    return true;
}

void TextureImageEncodePng(SceneTextures& textures, int slot) {
    if (!IsTextureSlot(slot) || !textures.textureSlots[slot].used) {
        return;
    }
    // Alpha that was painted makes the picture one with alpha.
    SceneTextureSlot& texture = textures.textureSlots[slot];
    if (!texture.picture->hasAlpha && !HasPlainAlpha(texture)) {
        texture.picture.EditHeld().hasAlpha = true;
    }
    if (texture.picture.HoldsPixels()) { // else they were let go, and the copy is all there is
        TextureImageStorePng(textures, texture);
        TextureImageUpload(textures, slot, TextureSettingsOf(texture), texture.picture->hasAlpha);
    }

    SceneTextureSlot& bump = textures.bumpSlots[slot];
    if (bump.used && bump.picture.HoldsPixels()) {
        bump.encodedData.clear();
        bump.jp2Data.clear();
        if (textures.textureActions.setBumpMapFromHeights) {
            textures.textureActions.setBumpMapFromHeights(slot);
        }
    }
}

void ShowSlotTexture(const SceneTextures& textures, int slot, const ImageBuffer& picture) {
    if (!IsTextureSlot(slot) || picture.pixels.empty()) {
        return;
    }
    const SceneTextureSlot& texture = textures.textureSlots[slot];
    ShowPixels(textures.textureActions, slot, picture, picture.pixels,
               texture.picture->hasAlpha || texture.opacity != 100);
}

void ShowSlotGlow(SceneTextures& textures, int slot, const ImageBuffer& picture) {
    if (!IsTextureSlot(slot) || picture.pixels.empty()) {
        return;
    }
    SceneTextureSlot& texture = textures.textureSlots[slot];
    const TextureActions& actions = textures.textureActions;
    std::vector<uint8_t> glow = std::exchange(texture.glowPixels, {});
    if (glow.size() != picture.pixels.size()) {
        glow = ConvertImageGamma(picture, texture.glowParam, texture.glowMode);
    }
    if (!glow.empty()) {
        ShowPixels(actions, slot + glowTextureOffset, picture, glow, true);
    } else if (actions.shareTexture) {
        actions.shareTexture(slot + glowTextureOffset, slot);
    }
}

bool LoadStoredPicture(const SceneTextureSlot& slot, uint8_t alpha, ImageBuffer& picture) {
    const bool read = slot.encodedData.empty() ? LoadJp2Stored(slot.jp2Data, picture, alpha)
                                               : LoadPngMemory(slot.encodedData, picture, 6, alpha);
    if (!read) {
        return false;
    }
    if (picture.grey) {
        ExpandGreyImage(picture);
        FillImageAlpha(picture, alpha);
    }
    return true;
}

bool LoadStoredHeights(const SceneTextureSlot& slot, ImageBuffer& heights) {
    if (!slot.jp2Data.empty()) {
        if (!LoadJp2Memory(slot.jp2Data, heights, 6) || !heights.grey) {
            return false;
        }
        // Too narrow to be seen.
        return (heights.width > 16 && heights.height > 16) || CreateImage(heights, 16, 16, true);
    }
    const bool isPacked = !slot.encodedData.empty();
    const int width = isPacked ? slot.packedWidth : slot.picture->width;
    const int height = isPacked ? slot.packedHeight : slot.picture->height;
    if (!IsPictureSize(width, height)) {
        return false;
    }
    const size_t size = size_t{1} * width * height;
    if (!isPacked) {
        heights.pixels = slot.picture.Held()->pixels;
    } else if (auto unpacked = InflateDeltaBlock(
                   {Prefilter::Delta1, size, {slot.encodedData.begin(), slot.encodedData.end()}})) {
        heights.pixels = std::move(*unpacked);
    }
    heights.width = width;
    heights.height = height;
    heights.grey = true;
    return heights.pixels.size() == size;
}

std::vector<uint8_t> EncodeStoredPicture(const ImageBuffer& picture) {
    constexpr int filter = 2; // up: quick and good for photographs
    return picture.hasAlpha ? EncodePngRgba(picture, filter) : EncodePngRgb(picture, filter);
}

void UpdateAverageColor(SceneTextureSlot& slot) {
    if (slot.picture.HoldsPixels()) {
        slot.averageColor = SampledColour(*slot.picture.Held());
    }
}

void SetThreadedPngEncoding(SceneTextures& textures, bool on) {
    textures.threadedPngEncoding = on;
    if (!on) {
        WaitSceneWorkersIdle(textures);
    }
}

void WaitSceneWorkersIdle(SceneTextures& textures) {
    for (SceneTextureSlot& slot : textures.textureSlots) {
        FinishPngEncoding(slot);
    }
    textures.pngEncodings.clear();
}

void TakePngCopies(SceneTextures& textures) {
    if (textures.pngEncodings.empty()) {
        return;
    }
    // First: what ends in between stays listed until the next frame.
    std::erase_if(textures.pngEncodings, [](const auto& encoding) {
        if (encoding.use_count() == 1) {
            encoding->job.Cancel(); // its slot got another picture
        }
        return encoding->job.Done();
    });
    for (SceneTextureSlot& slot : textures.textureSlots) {
        if (slot.pngEncoding != nullptr && slot.pngEncoding->job.Done()) {
            FinishPngEncoding(slot);
        }
    }
}

void FinishPngEncoding(SceneTextureSlot& slot) {
    if (slot.pngEncoding) {
        slot.pngEncoding->job.Join();
        slot.encodedData = slot.pngEncoding->png;
        slot.pngEncoding->picture = {};
        slot.pngEncoding = nullptr;
    }
}
