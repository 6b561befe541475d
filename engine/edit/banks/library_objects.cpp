#include "engine/edit/banks/library_objects.h"

#include <algorithm>
#include <map>
#include <set>

#include "engine/edit/core/fixed_messages.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/objects/duplication.h"
#include "engine/edit/textures/slot_edits.h"
#include "engine/mesh/face_tags.h"
#include "engine/render/builtin_textures.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/scene_textures.h"

namespace {

bool IsSlotNumber(int texture) {
    return texture >= 0 && texture < textureSlotCount;
}

// The last slot with the same picture; -1: none.
int FindSamePicture(const SceneRecord& scene, const ImageBuffer& picture) {
    for (int slot = textureSlotCount - 1; slot >= 0; slot--) {
        const SceneTextureSlot& texture = scene.textureSlots[slot];
        if (texture.used && texture.picture->width == picture.width &&
            texture.picture->height == picture.height &&
            PictureOf(scene, {slot}).pixels == picture.pixels) {
            return slot;
        }
    }
    return -1;
}

// -1: no slot is free.
int BringTexture(SceneRecord& scene, const SceneRecord& library, int texture) {
    const ImageBuffer picture = PictureOf(library, {texture});
    const int same = FindSamePicture(scene, picture);
    const int slot = same >= 0 ? same : FindFreeSlot(scene);
    if (same >= 0 || slot < 0) {
        return slot;
    }
    if (!TextureImageSet(scene, slot, picture, TextureSettingsOf(library.textureSlots[texture]))) {
        return -1;
    }
    if (const ImageBuffer heights = PictureOf(library, {texture, true}); !heights.pixels.empty()) {
        static_cast<void>(
            SetBumpSlotPixels(scene, slot, heights.pixels, heights.width, heights.height));
    }
    ShowPicture(scene, {slot});
    return slot;
}

} // namespace

Outcome TakeLibraryObject(Edit& edit, const SceneRecord& library, int object,
                          std::optional<int> chosenTexture) {
    if (!IsAddedObject(library, object)) {
        return NothingToDo();
    }
    std::unique_ptr<Object3D> copy = DuplicateObject3D(MeshOf(library, {true, object}));
    std::set<int> used;
    for (const ObjectFace& face : copy->faces) {
        if (IsSlotNumber(face.nt) && library.textureSlots[face.nt].used) {
            used.insert(face.nt);
        }
    }
    const bool takesChosen = chosenTexture && used.size() <= 1 && IsSlotNumber(*chosenTexture) &&
                             library.textureSlots[*chosenTexture].used;
    std::map<int, int> slots;
    for (const int texture : takesChosen ? std::set{*chosenTexture} : used) {
        const int slot = BringTexture(edit.scene, library, texture);
        if (slot < 0) {
            return Refused(allTexturesUsedMessage);
        }
        slots[texture] = slot;
    }
    for (ObjectFace& face : copy->faces) {
        const auto found = slots.find(takesChosen ? *chosenTexture : face.nt);
        face.nt = static_cast<int16_t>(found != slots.end() ? found->second : noTexture);
        face.nt2 = static_cast<int16_t>(noTexture);
    }
    ResetFaceMarks(*copy);
    PutObject(*copy, {});
    RememberReplicate(*edit.bench.banks, std::move(copy));
    return Done();
}
