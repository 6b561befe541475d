#include "engine/scene/snapshots/texture_snapshots.h"

#include <algorithm>

#include "engine/image/slot_pictures.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/scene_textures.h"

namespace {

bool HaveSamePicture(const KeptTextureSlot& a, const KeptTextureSlot& b) {
    if (!AreSameBytes(a.jp2Data, b.jp2Data)) {
        return false;
    }
    if (AreSameBytes(a.encodedData, b.encodedData)) {
        return HasStoredCopy(a) || a.picture.Held().IsSameAs(b.picture.Held());
    }
    return a.picture.Held().IsSameAs(b.picture.Held()) &&
           (a.encodedData.empty() || b.encodedData.empty());
}

bool AreSameSlots(const KeptTextureSlot& a, const KeptTextureSlot& b) {
    if (!a.used || !b.used) {
        return a.used == b.used;
    }
    return a.opacity == b.opacity && a.glowMode == b.glowMode && a.glowParam == b.glowParam &&
           a.storedFlags == b.storedFlags && a.storedForm == b.storedForm && HaveSamePicture(a, b);
}

size_t OwnBytesOfSlot(const KeptTextureSlot& a, const KeptTextureSlot& b) {
    const auto bytesOf = [](const SharedBytes& bytes, const SharedBytes& other) {
        return bytes.data() != other.data() ? bytes.size() : 0;
    };
    const size_t pixels =
        a.picture.Held().IsSameAs(b.picture.Held()) ? 0 : a.picture.Held()->pixels.size();
    return pixels + bytesOf(a.encodedData, b.encodedData) + bytesOf(a.jp2Data, b.jp2Data);
}

// With its pixels, as the device needs them.
void RestoreSlot(SceneTextureSlot& slot, const KeptTextureSlot& wanted) {
    slot = {};
    static_cast<KeptTextureSlot&>(slot) = wanted;
    if (CopyOnWrite<ImageBuffer> picture = SlotPixels(slot); !picture->pixels.empty()) {
        slot.picture = std::move(picture);
    }
}

} // namespace

bool AreSameBytes(const SharedBytes& a, const SharedBytes& b) {
    return a.size() == b.size() && (a.data() == b.data() || a == b);
}

TexturesSnapshot TakeTextures(const SceneTextures& scene) {
    TexturesSnapshot taken;
    std::copy_n(scene.textureSlots.begin(), textureSlotCount, taken.textures.begin());
    std::copy_n(scene.bumpSlots.begin(), textureSlotCount, taken.bumps.begin());
    return taken;
}

std::vector<int> CompareTextures(const TexturesSnapshot& before, const TexturesSnapshot& after) {
    std::vector<int> slots;
    for (int i = 0; i < textureSlotCount; i++) {
        if (!AreSameSlots(before.textures[i], after.textures[i]) ||
            !AreSameSlots(before.bumps[i], after.bumps[i])) {
            slots.push_back(i);
        }
    }
    return slots;
}

void CopyTextures(SceneTextures& scene, const TexturesSnapshot& wanted) {
    for (int i = 0; i < textureSlotCount; i++) {
        static_cast<KeptTextureSlot&>(scene.textureSlots[i]) = wanted.textures[i];
        static_cast<KeptTextureSlot&>(scene.bumpSlots[i]) = wanted.bumps[i];
    }
}

size_t OwnBytes(const TexturesSnapshot& snapshot, const TexturesSnapshot& other) {
    size_t bytes = 0;
    for (int i = 0; i < textureSlotCount; i++) {
        bytes += OwnBytesOfSlot(snapshot.textures[i], other.textures[i]) +
                 OwnBytesOfSlot(snapshot.bumps[i], other.bumps[i]);
    }
    return bytes;
}

void RestoreTextures(SceneRecord& scene, const TexturesSnapshot& wanted) {
    bool isAnyOther = false;
    for (int i = 0; i < textureSlotCount; i++) {
        const bool isOtherTexture = !AreSameSlots(scene.textureSlots[i], wanted.textures[i]);
        const bool isOtherBump = !AreSameSlots(scene.bumpSlots[i], wanted.bumps[i]);
        if (isOtherTexture && wanted.textures[i].used) {
            RestoreSlot(scene.textureSlots[i], wanted.textures[i]);
        } else if (isOtherTexture) {
            FreeSceneTexture(scene, i);
        }
        if (isOtherBump && wanted.bumps[i].used) {
            RestoreSlot(scene.bumpSlots[i], wanted.bumps[i]);
        } else if (isOtherBump) {
            FreeSceneBump(scene, i);
        }
        if (isOtherTexture || isOtherBump) {
            ReloadTextureSlot(scene, i);
            isAnyOther = true;
        }
    }
    if (isAnyOther && scene.textureActions.textureSlotsChanged) {
        scene.textureActions.textureSlotsChanged();
    }
}
