#include "engine/edit/files/model_textures.h"

#include <set>

#include "engine/image/slot_pictures.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/scene_textures.h"

namespace {

constexpr int blankTextureSize = 128;

bool ShowsPicture(const SceneTextureSlot& slot, const ImageBuffer& picture) {
    if (!slot.used || slot.picture->width != picture.width ||
        slot.picture->height != picture.height) {
        return false;
    }
    return SlotPixels(slot)->pixels == picture.pixels;
}

// -1: no slot is free. Slots that may be shared are listed, and a new one joins them.
int SlotOfTexture(SceneRecord& scene, const ModelTexture& texture, std::vector<int>& shared) {
    ImageBuffer picture = texture.picture;
    ExpandGreyImage(picture);
    if (!picture.hasAlpha) {
        FillImageAlpha(picture, 255);
    }
    const bool isGenerated = picture.pixels.empty();
    for (const int slot : shared) {
        if (!isGenerated && ShowsPicture(scene.textureSlots[slot], picture)) {
            return slot;
        }
    }
    const int slot = CountTextureSlots(scene);
    if (!(isGenerated ? TextureImagePlaceholder(scene, slot, {})
                      : TextureImageSet(scene, slot, picture, {}))) {
        return -1;
    }
    CreateFlatBumpMap(scene, slot);
    shared.push_back(slot);
    return slot;
}

} // namespace

ImportedTextures AddModelTextures(SceneRecord& scene, const ModelScene& model, bool shareOldSlots) {
    // Faces without a texture show slot 0, so no picture of the model may land there.
    if (!scene.textureSlots[0].used && TextureImageBlank(scene, 0, blankTextureSize)) {
        CreateFlatBumpMap(scene, 0);
    }
    std::vector<int> shared;
    for (int slot = 1; shareOldSlots && slot < textureSlotCount; slot++) {
        shared.push_back(slot);
    }

    ImportedTextures imported;
    std::map<int, int> slotOfTexture;
    const bool wasThreaded = scene.threadedPngEncoding;
    SetThreadedPngEncoding(scene, true);
    for (const ModelTexture& texture : model.textures) {
        if (texture.used &&
            (!texture.picture.pixels.empty() || texture.path == generatedPicturePath)) {
            const int slot = SlotOfTexture(scene, texture, shared);
            slotOfTexture[texture.id] = std::max(slot, 0);
            imported.withoutRoom += slot < 0 ? 1 : 0;
        } else if (texture.path.empty() && texture.embedded.empty()) {
            // The system's own files list textures of their project by nothing but their slots.
            slotOfTexture[texture.id] = IsTextureSlot(texture.id) ? texture.id : 0;
        }
    }
    WaitSceneWorkersIdle(scene);
    SetThreadedPngEncoding(scene, wasThreaded);

    for (const ModelMaterial& material : model.materials) {
        const int second = material.secondTextureId;
        imported.ofMaterial[material.id] = {slotOfTexture[material.textureId],
                                            second < 0 ? -1 : slotOfTexture[second]};
    }
    return imported;
}

void AssignTextureSlots(Object3D& mesh, const ImportedTextures& textures, bool preserveIndices) {
    const auto slotsOf = [&](int material) {
        const auto found = textures.ofMaterial.find(material);
        return found != textures.ofMaterial.end()
                   ? found->second
                   : MaterialSlots{preserveIndices && IsTextureSlot(material) ? material : 0};
    };
    const bool hasOwnSecond = mesh.envMapped;
    for (ObjectFace& face : mesh.faces) {
        const MaterialSlots slots = slotsOf(face.nt);
        face.nt = static_cast<int16_t>(slots.first);
        face.nt2 = static_cast<int16_t>(hasOwnSecond ? slotsOf(face.nt2).first
                                                     : std::max(slots.second, 0));
        mesh.envMapped = mesh.envMapped || slots.second >= 0;
    }
}

void AddSlotPictures(ModelScene& model, const SceneRecord& scene) {
    std::set<int> slots;
    for (const ModelNode* node : NodesWithObjects(model)) {
        for (const ObjectFace& face : node->object->faces) {
            slots.insert(face.nt);
        }
    }
    for (const int slot : slots) {
        if (IsTextureSlot(slot) && scene.textureSlots[slot].used) {
            ModelSceneAddTexture(model, slot, "").picture = *TexturePixels(scene, slot);
        }
    }
}
