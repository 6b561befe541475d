#include "engine/scene/texture_storage_tags.h"

#include <algorithm>
#include <string>

#include "engine/image/slot_pictures.h"
#include "engine/mesh/object3d.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/texture_loading.h"

namespace {

bool HasText(const std::string& text, std::initializer_list<const char*> words) {
    return std::ranges::any_of(
        words, [&](const char* word) { return text.find(word) != std::string::npos; });
}

struct DetailsRequest {
    unsigned texture = 0, bump = 0; // bit 0: a preview; more: what scripts may not do
};

DetailsRequest RequestOf(const std::string& text) {
    DetailsRequest request;
    if (HasText(text, {"TEXTURE AND BUMP COMPRESSED", "TEXTURE BUMP COMPRESSED"})) {
        request = {1, 1};
    } else if (HasText(text, {"TEXTURE COMPRESSED"})) {
        request.texture = 1;
    } else if (HasText(text, {"BUMP COMPRESSED"})) {
        request.bump = 1;
    }
    for (const bool isForbidden :
         {HasText(text, {"NO PEEK", "UNPEEKABLE"}), HasText(text, {"NO POKE", "UNPOKABLE"})}) {
        request.texture += isForbidden ? 2 : 0;
        request.bump += isForbidden ? 2 : 0;
    }
    return request;
}

// Pixels that were let go are there meanwhile. Slots that still wait for theirs are shown later.
void ShowSlotAnew(SceneRecord& scene, int slot) {
    if (IsSlotDeferred(scene, slot)) {
        return;
    }
    SceneTextureSlot& texture = scene.textureSlots[slot];
    SceneTextureSlot& bump = scene.bumpSlots[slot];
    const ScopedValue picture(texture.picture, SlotPicture(SlotPixels(texture)));
    const ScopedValue heights(bump.picture, SlotPicture(SlotPixels(bump)));
    ShowDecodedSlot(scene, slot, 0);
}

} // namespace

void ApplyTextureStorageTags(SceneRecord& scene, const std::string& text, const Object3D& mesh) {
    const DetailsRequest request = RequestOf(text);
    if (request.texture == 0 && request.bump == 0) {
        return;
    }
    for (const ObjectFace& face : mesh.faces) {
        if (!IsTextureSlot(face.nt)) {
            continue;
        }
        // The first object that asks for something gets it.
        TextureSlotExtra& extra = scene.slotExtras[face.nt];
        if (extra.textureDetailsRequest == 0) {
            extra.textureDetailsRequest = request.texture;
        }
        if (extra.bumpDetailsRequest == 0) {
            extra.bumpDetailsRequest = request.bump;
        }
    }
}

void ApplyAddedTextureStorageModes(SceneRecord& scene) {
    const SceneRecord& asTheyAre = scene; // nobody wakes up
    for (ObjectRef object = {true, 0}; ObjectExists(scene, object); object.index++) {
        const DetailsRequest request = RequestOf(ObjectOf(asTheyAre, object).objectText);
        if (MeshOf(asTheyAre, object).swapped && (request.texture | request.bump) != 0) {
            return; // its faces are away, so its textures are unknown
        }
    }
    const std::vector<TextureSlotExtra> before = scene.slotExtras;
    for (TextureSlotExtra& extra : scene.slotExtras) {
        extra.textureDetailsRequest = extra.bumpDetailsRequest = 0;
    }
    for (ObjectRef object = {true, 0}; ObjectExists(scene, object); object.index++) {
        ApplyTextureStorageTags(scene, ObjectOf(asTheyAre, object).objectText,
                                MeshOf(asTheyAre, object));
    }
    for (int slot = 0; slot < textureSlotCount; slot++) {
        const TextureSlotExtra& extra = scene.slotExtras[slot];
        // A scene that shares the textures of another has none to show.
        const bool isUsed = scene.textureSlots[slot].used || scene.bumpSlots[slot].used;
        if (isUsed && (extra.textureDetailsRequest != before[slot].textureDetailsRequest ||
                       extra.bumpDetailsRequest != before[slot].bumpDetailsRequest)) {
            ShowSlotAnew(scene, slot);
        }
    }
}
