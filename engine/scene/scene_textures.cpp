#include "engine/scene/scene_textures.h"

#include <algorithm>

#include "engine/image/png_copies.h"
#include "engine/image/slot_pictures.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/object_swap.h"
#include "engine/render/automatic_effects.h"
#include "engine/render/effect_parameters.h"
#include "engine/render/render_device.h"
#include "engine/scene/bump_maps.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/texture_loading.h"
#include "engine/scene/vegetal_shadow_textures.h"
#include "engine/scene/vegetation_object.h"
#include "platform/basics/free_memory.h"

namespace {

constexpr int flatBumpSize = 16;
constexpr int showSameDetail = 666; // scripts hold the number

void FreeDeviceTextures(const SceneRecord& scene, int slot, std::initializer_list<int> offsets) {
    for (const int offset : offsets) {
        if (scene.textureActions.freeTexture) {
            scene.textureActions.freeTexture(slot + offset);
        }
    }
}

void FreeTextureTextures(const SceneRecord& scene, int slot) {
    FreeDeviceTextures(scene, slot, {0, glowTextureOffset, prelitTextureOffset});
}

void FreeBumpTextures(const SceneRecord& scene, int slot) {
    FreeDeviceTextures(scene, slot, {normalMapOffset, displaceMapOffset, horizonMapOffset});
}

void RebuildBumpMap(SceneRecord& scene, int slot) {
    const CopyOnWrite<ImageBuffer> heights = BumpPixels(scene, slot);
    if (!heights->pixels.empty()) {
        SetBumpMapFromHeights(scene, slot, *heights);
    }
}

// What a slot with a preview is to show next: 1 all pixels, 0 the preview; -1: what it shows.
int NextDetailState(const SceneTextureSlot& slot, int state) {
    const int shown = slot.detailsState != 0 ? 1 : 0;
    if ((slot.detailsMode & 1) == 0 || state == shown) {
        return -1;
    }
    return state == showSameDetail ? shown : state == 0 || state == 1 ? state : -1;
}

void ClearUndo(std::vector<SceneTextureSlot>& undo, int slot) {
    if (!undo.empty()) {
        undo[slot] = {};
    }
}

void SaveUndo(std::vector<SceneTextureSlot>& undo, const SceneTextureSlot& slot, int index) {
    undo.resize(textureSlotCount);
    undo[index] = slot.used ? slot : SceneTextureSlot();
}

// Pixels only go if they can be read again.
void ReleasePixels(SceneTextureSlot& slot) {
    if (HasStoredCopy(slot)) {
        DropSlotPixels(slot);
    }
}

// Slots with a preview keep their stored copy, as their other pixels are read from it, and so do
// those that wait for their decoding.
void ReleaseStoredCopy(SceneTextureSlot& slot) {
    if ((slot.detailsMode & 1) == 0 && slot.picture.HoldsPixels()) {
        slot.encodedData.clear();
        slot.jp2Data.clear();
    }
}

// Their buffers stay, so they can still be drawn.
void ReleaseVegetationMeshes(SceneRecord& scene) {
    if (scene.vegetalBspMode < 0) {
        return; // baking light needs them again
    }
    for (const Vegetal& plant : scene.vegetals) {
        for (const auto& form : {plant.displayed, plant.traced}) {
            if (form != nullptr) {
                form->levelMeshes = {};
            }
        }
    }
}

} // namespace

void ConnectSceneTextures(SceneRecord& scene) {
    if (scene.device == nullptr) {
        return;
    }
    ConnectTextureActions(*scene.device, scene.textureActions);
    scene.textureActions.setBumpMapFromHeights = [&scene](int slot) {
        if (IsTextureSlot(slot)) {
            RebuildBumpMap(scene, slot);
        }
    };

    // Ranges with one of the mask's bits are drawn.
    const auto bind = [&scene](int mask, bool withBump) {
        return DrawHook{[&scene, mask, withBump](VertexBuffer& effect, int texture, int,
                                                 int hookValue) {
            if (mask != 0 && (hookValue & mask) == 0) {
                return 0;
            }
            if (effect.effect == nullptr) {
                return 1;
            }
            const auto set = [&](DeviceParameter parameter, int number) {
                BindTexture(*scene.device, FindDeviceParameter(*effect.effect, parameter), number);
            };
            set(DeviceParameter::Tex, FaceTexture(*scene.device, texture, scene.textureSlotBase));
            if (withBump) {
                const int bump = texture + normalMapOffset;
                const bool exists = TextureExists(*scene.device, bump);
                set(DeviceParameter::SurfaceBump, exists ? bump : emptyTextureStage);
            }
            return 1;
        }};
    };
    scene.textureDrawHooks = {bind(1, true), bind(2, true),  bind(4, true),
                              bind(0, true), bind(0, false), bind(0, true)};
}

// ---- Pictures from scripts

bool SetTextureSlotPixels(SceneRecord& scene, int slot, std::span<const uint8_t> rgba, int width,
                          int height) {
    SceneTextureSlot filled;
    if (!IsTextureSlot(slot) || !IsPictureSize(width, height) ||
        rgba.size() < size_t{4} * width * height ||
        !CreateImage(filled.picture.EditHeld(), width, height)) {
        return false;
    }
    std::copy_n(rgba.begin(), filled.picture.Held()->pixels.size(),
                filled.picture.EditHeld().pixels.begin());
    filled.used = true;
    filled.picture.EditHeld().hasAlpha = true;
    filled.storedFlags = scene.textureSlots[slot].storedFlags; // fog stays fog
    scene.textureSlots[slot] = std::move(filled);
    scene.slotExtras[slot].pixelsChanged = true;
    return true;
}

bool SetBumpSlotPixels(SceneRecord& scene, int slot, std::span<const uint8_t> heights, int width,
                       int height) {
    SceneTextureSlot filled;
    if (!IsTextureSlot(slot) || !IsPictureSize(width, height) ||
        heights.size() < size_t{1} * width * height ||
        !CreateImage(filled.picture.EditHeld(), width, height, true)) {
        return false;
    }
    std::copy_n(heights.begin(), filled.picture.Held()->pixels.size(),
                filled.picture.EditHeld().pixels.begin());
    filled.used = true;
    scene.bumpSlots[slot] = std::move(filled);
    scene.slotExtras[slot].heightsChanged = true;
    return true;
}

void ShowChangedSlots(SceneRecord& scene) {
    ForgetIdlePixels();
    TakePngCopies(scene);
    for (int i = 0; i < textureSlotCount; i++) {
        TextureSlotExtra& extra = scene.slotExtras[i];
        if (std::exchange(extra.pixelsChanged, false)) {
            MakeSlotPreview(scene.textureSlots[i]);
            UploadSceneTexture(scene, i);
        }
        if (std::exchange(extra.heightsChanged, false)) {
            MakeSlotPreview(scene.bumpSlots[i]);
            RebuildBumpMap(scene, i);
        }
    }
}

// ---- White textures for faces without one

void CreateMissingTextures(SceneRecord& scene) {
    constexpr int size = 128; // as of the white one in new projects
    for (const auto* table : {&scene.worldObjects, &scene.addedObjects}) {
        for (const auto& object : *table) {
            EnsureObjectLoaded(*object);
            for (const ObjectFace& face : object->faces) {
                if (IsTextureSlot(face.nt) && !scene.textureSlots[face.nt].used) {
                    static_cast<void>(TextureImageBlank(scene, face.nt, size));
                }
            }
        }
    }
}

// ---- Height maps for slots without one

void CreateEmptyBumpMap(SceneRecord& scene, int slot, int width, int height) {
    SceneTextureSlot filled;
    if (!IsTextureSlot(slot) || scene.bumpSlots[slot].used ||
        !CreateImage(filled.picture.EditHeld(), width, height, true)) {
        return;
    }
    filled.used = true;
    scene.bumpSlots[slot] = std::move(filled);
    RebuildBumpMap(scene, slot);
}

void CreateFlatBumpMap(SceneRecord& scene, int slot) {
    CreateEmptyBumpMap(scene, slot, flatBumpSize, flatBumpSize);
}

void CreateMissingBumpMaps(SceneRecord& scene) {
    for (int i = 0; i < textureSlotCount; i++) {
        if (scene.textureSlots[i].used) {
            CreateFlatBumpMap(scene, i);
        }
    }
}

// ---- The device's textures

void UploadSceneTexture(SceneRecord& scene, int slot) {
    const CopyOnWrite<ImageBuffer> picture = TexturePixels(scene, slot);
    ShowSlotTexture(scene, slot, *picture);
    ShowSlotGlow(scene, slot, *picture);
}

void ReloadTextureSlot(SceneRecord& scene, int slot) {
    if (!IsTextureSlot(slot)) {
        return;
    }
    const CopyOnWrite<ImageBuffer> picture = TexturePixels(scene, slot);
    ShowSlotTexture(scene, slot, *picture);
    if (scene.glowTextures) {
        ShowSlotGlow(scene, slot, *picture);
    }
    RebuildBumpMap(scene, slot);
}

void ReloadAllTextures(SceneRecord& scene) {
    for (int i = 0; i < textureSlotCount; i++) {
        ReloadTextureSlot(scene, i);
    }
    ReloadVegetalShadowTextures(scene);
}

void RebuildAllBumpMaps(SceneRecord& scene) {
    for (int i = 0; i < textureSlotCount; i++) {
        const SceneTextureSlot& bump = scene.bumpSlots[i];
        const ImageBuffer& shown = ShownPicture(bump);
        if (bump.used && &shown == &bump.preview && !shown.pixels.empty()) {
            SetBumpMapFromHeights(scene, i, shown);
        } else {
            RebuildBumpMap(scene, i);
        }
    }
}

void SetGlowTextures(SceneRecord& scene, bool on) {
    const bool wasOn = std::exchange(scene.glowTextures, on);
    for (int i = 0; i < textureSlotCount; i++) {
        if (!scene.textureSlots[i].used) {
            continue;
        }
        if (!on) {
            FreeDeviceTextures(scene, i, {glowTextureOffset});
            continue;
        }
        const CopyOnWrite<ImageBuffer> picture = TexturePixels(scene, i);
        if (!picture->pixels.empty()) {
            ShowSlotGlow(scene, i, *picture);
        } else if (!wasOn && scene.textureActions.shareTexture) {
            scene.textureActions.shareTexture(i + glowTextureOffset, i); // the best there is
        }
    }
}

void SetTextureDetailState(SceneRecord& scene, int slot, int state) {
    if (!IsTextureSlot(slot)) {
        return;
    }
    SceneTextureSlot& texture = scene.textureSlots[slot];
    const int next = NextDetailState(texture, state);
    if (next < 0) {
        return;
    }
    const CopyOnWrite<ImageBuffer> full = next == 1 ? SlotPixels(texture) : texture.picture.Held();
    const ImageBuffer& picture = next == 1 ? *full : texture.preview;
    if (!picture.pixels.empty()) {
        ShowSlotTexture(scene, slot, picture);
        ShowSlotGlow(scene, slot, picture);
        texture.detailsState = static_cast<uint8_t>(next);
    }
}

void SetBumpDetailState(SceneRecord& scene, int slot, int state) {
    if (!IsTextureSlot(slot)) {
        return;
    }
    SceneTextureSlot& bump = scene.bumpSlots[slot];
    const int next = NextDetailState(bump, state);
    if (next < 0) {
        return;
    }
    const CopyOnWrite<ImageBuffer> full = next == 1 ? SlotPixels(bump) : bump.picture.Held();
    const ImageBuffer& heights = next == 1 ? *full : bump.preview;
    if (!heights.pixels.empty()) {
        SetBumpMapFromHeights(scene, slot, heights);
        bump.detailsState = static_cast<uint8_t>(next);
    }
}

void FreeTextureSlotDevice(SceneRecord& scene, int slot) {
    if (IsTextureSlot(slot)) {
        FreeTextureTextures(scene, slot);
        FreeBumpTextures(scene, slot);
    }
}

// ---- Freeing slots

void FreeSceneTexture(SceneRecord& scene, int slot) {
    if (!IsTextureSlot(slot)) {
        return;
    }
    if (scene.textureSlots[slot].used) {
        FreeTextureTextures(scene, slot);
    }
    scene.textureSlots[slot] = {};
    DiscardTextureSlotUndo(scene, slot);
}

void FreeSceneBump(SceneRecord& scene, int slot) {
    if (!IsTextureSlot(slot)) {
        return;
    }
    if (scene.bumpSlots[slot].used) {
        FreeBumpTextures(scene, slot);
    }
    scene.bumpSlots[slot] = {};
    DiscardTextureSlotUndo(scene, slot);
}

void FreeSceneTextureAndBump(SceneRecord& scene, int slot) {
    FreeSceneTexture(scene, slot);
    FreeSceneBump(scene, slot);
}

// ---- Undo

void SaveTextureSlotUndo(SceneRecord& scene, int slot) {
    if (IsTextureSlot(slot)) {
        SaveUndo(scene.textureSlotUndo, scene.textureSlots[slot], slot);
        SaveUndo(scene.bumpSlotUndo, scene.bumpSlots[slot], slot);
    }
}

void DiscardTextureSlotUndo(SceneRecord& scene, int slot) {
    if (IsTextureSlot(slot)) {
        ClearUndo(scene.textureSlotUndo, slot);
        ClearUndo(scene.bumpSlotUndo, slot);
    }
}

// ---- After loading

void DropSlotPixels(SceneTextureSlot& slot) {
    const PictureShape picture = *slot.picture;
    slot.picture = ImageBuffer{{}, picture.width, picture.height, picture.hasAlpha, picture.grey};
}

void ReleaseLoadData(SceneRecord& scene) {
    for (int i = 0; i < textureSlotCount; i++) {
        SceneTextureSlot& texture = scene.textureSlots[i];
        texture.generated = false;
        FreeMemory(texture.glowPixels);
        if (texture.used && scene.keepTexturePixels == 0) {
            UpdateAverageColor(texture);
            ReleasePixels(texture);
        }
        if (texture.used && scene.keepTexturePixels != keepAllPixels) {
            ReleasePixels(scene.bumpSlots[i]);
        }
    }
    scene.textureSlotUndo.clear();
    scene.bumpSlotUndo.clear();
    ReleaseVegetationMeshes(scene);
}

void ReleaseEncodedTextureData(SceneRecord& scene) {
    for (SceneTextureSlot& texture : scene.textureSlots) {
        ReleaseStoredCopy(texture);
        texture.generated = false;
        FreeMemory(texture.glowPixels);
    }
    for (SceneTextureSlot& bump : scene.bumpSlots) {
        ReleaseStoredCopy(bump);
    }
    ReleaseVegetationMeshes(scene);
}
