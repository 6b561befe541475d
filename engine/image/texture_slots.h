#pragma once

// The textures of a scene: what fills its slots, the PNG copies that projects store, and the way of
// the pixels to the graphics card.
//
// Texture n of the device shows slot n, and texture n + 2048 its glow copy.

#include <array>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "engine/image/slot_picture.h"
#include "engine/io/shared_bytes.h"
#include "platform/basics/random.h"

constexpr int textureSlotCount = 448;
constexpr int glowTextureOffset = 2048;

inline bool IsTextureSlot(int slot) {
    return slot >= 0 && slot < textureSlotCount;
}

struct PngEncoding; // at work on another thread

// What undo keeps of a slot. Copies share the picture and the stored copies.
struct KeptTextureSlot {
    // The pixels of a texture are RGBA; a bump slot holds heights, so it is grey. Paint through
    // EditSlotPixels. A picture whose pixels were let go keeps its size.
    SlotPicture picture;
    bool used = false;
    uint8_t opacity = 100; // percent; the A bytes of pictures without alpha follow it
    uint8_t glowMode = 0;  // of ConvertImageGamma
    uint16_t glowParam = 0;
    SharedBytes encodedData;               // a PNG file; heights are packed by the own coder
    int packedWidth = 0, packedHeight = 0; // of these heights: the slot's own may be made smaller
    SharedBytes jp2Data;                   // a JPEG 2000 file
    int storedFlags = 0;       // 1: fog, 2: light shines through in the texture's colours
    int storedForm = 0;        // 2: the project stores jp2Data, else encodedData
    bool generated = false;    // a blank picture
    uint32_t averageColor = 0; // R in the lowest byte
};

struct SceneTextureSlot : KeptTextureSlot {
    ImageBuffer preview;             // of previewSize, while bit 0 of detailsMode is set
    std::vector<uint8_t> glowPixels; // prepared by a decoder for the next upload
    ImageBuffer normalMap;           // the same, of a bump slot
    uint16_t detailsMode = 0;        // bit 0: the slot can show its preview
    uint8_t detailsState = 1;        // 0: the device shows the preview

    // Fills encodedData when it is done; see FinishPngEncoding.
    std::shared_ptr<PngEncoding> pngEncoding;
};

// What is done with the pictures elsewhere. The render device and the scene fill these in; empty
// ones are skipped.
struct TextureActions {
    std::function<void(int texture, int width, int height, std::span<const uint8_t> rgba,
                       bool hasAlpha)>
        createTexture;                                         // in the place of a freed one
    std::function<void(int texture, int source)> shareTexture; // the texture shows the source's
    std::function<void(int texture)> freeTexture;
    std::function<void(int texture, int x, int y, int width, int height,
                       std::span<const uint8_t> rgba)>
        updateTexture; // a part of it
    std::function<void(int slot)> setBumpMapFromHeights;
    std::function<void()> textureSlotsChanged;
};

// Used by the thread that works on the scene. Threads that encode have their own copies.
struct SceneTextures {
    std::vector<SceneTextureSlot> textureSlots = std::vector<SceneTextureSlot>(textureSlotCount);
    std::vector<SceneTextureSlot> bumpSlots = std::vector<SceneTextureSlot>(textureSlotCount);
    TextureActions textureActions;
    bool glowTextures = false;                             // every texture gets a glow copy
    bool threadedPngEncoding = false;                      // see SetThreadedPngEncoding
    std::deque<std::shared_ptr<PngEncoding>> pngEncodings; // started, the oldest first
    std::array<int, 3> placeholderColour = {80, 33, 57};   // of the next placeholder
    RandomGenerator placeholderRandom;
};

struct TextureSettings {
    int opacity = 100;                // percent
    int glowMode = 0;                 // of ConvertImageGamma
    int red = 0, green = 0, blue = 0; // gains of glow mode 3 in quarters, 0 to 15
};

TextureSettings TextureSettingsOf(const SceneTextureSlot& slot);

// The A byte of pixels whose picture has no alpha of its own.
uint8_t AlphaOfOpacity(int opacity);
// All pixels of the texture have it.
bool HasPlainAlpha(const SceneTextureSlot& texture);

// The number of used slots before the first free one.
int CountTextureSlots(const SceneTextures& textures);

// ---- Filling slots. What a slot held goes only when the new picture is there; false: it could not
// be read, or there is no such slot, and nothing changed. Files and FromPixels are stretched to
// multiples of 128.

// The file's extension names its format; PNG if it names none.
[[nodiscard]] bool TextureImageLoad(SceneTextures& textures, int slot, std::string_view path,
                                    const TextureSettings& settings);
// Loads the file into the first free slot and returns its number; -1: it failed. The path "BLENDER"
// gives a placeholder.
int TextureImageAddFile(SceneTextures& textures, std::string_view path,
                        const TextureSettings& settings);
[[nodiscard]] bool TextureImageFromPixels(SceneTextures& textures, int slot,
                                          std::span<const uint8_t> rgba, int width, int height,
                                          const TextureSettings& settings);
[[nodiscard]] bool TextureImageSet(SceneTextures& textures, int slot, const ImageBuffer& picture,
                                   const TextureSettings& settings);
// A checker of two shades. Each placeholder has another colour.
[[nodiscard]] bool TextureImagePlaceholder(SceneTextures& textures, int slot,
                                           const TextureSettings& settings);
// A white square.
[[nodiscard]] bool TextureImageBlank(SceneTextures& textures, int slot, int size);

// ---- Changed slots

// The picture to paint on, until the slot is copied or a snapshot is taken. Pixels that were let go
// are read again, and the stored copies go, as they will be out of date. Without pixels: the slot
// has none that can be read, and is as it was.
ImageBuffer& EditSlotPixels(SceneTextureSlot& slot);

// Gives the slot these settings and shows its pixels with them.
void TextureImageUpload(SceneTextures& textures, int slot, const TextureSettings& settings,
                        bool hasAlpha);
// The same with the pixels of the stored copy, if there is one. forceOpacity: the opacity replaces
// the picture's own alpha, too. False: the copy is damaged, and nothing changed.
[[nodiscard]] bool TextureImageUploadStored(SceneTextures& textures, int slot,
                                            const TextureSettings& settings,
                                            bool forceOpacity = false);
// After painting: renews the stored copy and shows the new pixels and heights.
void TextureImageEncodePng(SceneTextures& textures, int slot);

// ---- The device's textures

// Show a picture, the slot's own or its preview, as the slot's texture, and as its glow copy. An
// empty one changes nothing: pixels may be let go after loading, and their textures stay.
void ShowSlotTexture(const SceneTextures& textures, int slot, const ImageBuffer& picture);
void ShowSlotGlow(SceneTextures& textures, int slot, const ImageBuffer& picture);

// What the device shows of the slot: its preview or all pixels.
inline const ImageBuffer& ShownPicture(const SceneTextureSlot& slot) {
    return (slot.detailsMode & 1) != 0 && slot.detailsState == 0 ? slot.preview
                                                                 : *slot.picture.Held();
}

// ---- Stored copies

inline bool HasStoredCopy(const KeptTextureSlot& slot) {
    return !slot.encodedData.empty() || !slot.jp2Data.empty();
}
// Reads the slot's copy as RGBA pixels. False: there is none, or it is damaged, and the picture
// stays as it was.
[[nodiscard]] bool LoadStoredPicture(const SceneTextureSlot& slot, uint8_t alpha,
                                     ImageBuffer& picture);
// The heights of a bump slot as its stored copy holds them or, without one, its own. False: there
// are none, or they are damaged.
[[nodiscard]] bool LoadStoredHeights(const SceneTextureSlot& slot, ImageBuffer& heights);
// The PNG file that a texture keeps of its picture.
std::vector<uint8_t> EncodeStoredPicture(const ImageBuffer& picture);

// Renews averageColor, if the slot has pixels: the colour that stands for the texture until it is
// decoded.
void UpdateAverageColor(SceneTextureSlot& slot);

// On: new pictures are encoded on other threads, so encodedData is empty for a while. Off: waits
// until all copies are there.
void SetThreadedPngEncoding(SceneTextures& textures, bool on);
// Waits for the PNG copies of all slots.
void WaitSceneWorkersIdle(SceneTextures& textures);
// Waits for the slot's PNG copy. Needed before encodedData is read while threaded encoding is on.
void FinishPngEncoding(SceneTextureSlot& slot);
