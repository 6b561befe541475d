#include "engine/edit/files/model_textures.h"

#include <algorithm>
#include <set>

#include "engine/edit/textures/equal_textures.h"
#include "engine/edit/textures/slot_edits.h"
#include "engine/image/height_maps.h"
#include "engine/image/slot_pictures.h"
#include "engine/scene/name_tags.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/scene_textures.h"
#include "engine/scene/texture_use.h"

namespace {

constexpr int blankTextureSize = 128;

TextureLook LookOf(const ModelTexture& texture) {
    return {texture.used ? &texture.picture : nullptr, texture.settings,
            texture.relief.used ? &texture.relief : nullptr};
}

// -1: no slot is free. Equal pictures share one of the slots that are listed, and a new one joins
// them. `shown`: what the scene shows without the model.
int SlotOfTexture(SceneRecord& scene, const ModelTexture& texture, const TextureFlags& shown,
                  std::vector<int>& added) {
    for (const int slot : added) {
        if (ShowsTexture(scene, slot, LookOf(texture))) {
            return slot;
        }
    }
    const int slot = FindFreeSlot(scene, shown);
    if (!(texture.picture.pixels.empty()
              ? TextureImagePlaceholder(scene, slot, {})
              : TextureImageSet(scene, slot, texture.picture, texture.settings))) {
        return -1;
    }
    const ImageBuffer heights = texture.relief.used ? PictureOf(texture.relief) : ImageBuffer();
    if (heights.pixels.empty() ||
        !SetBumpSlotPixels(scene, slot, heights.pixels, heights.width, heights.height)) {
        CreateFlatBumpMap(scene, slot);
    }
    added.push_back(slot);
    return slot;
}

// As other programs have them: red grows to the right and green up; both are 128 where it is flat.
// Empty: it is flat everywhere.
ImageBuffer NormalsForFiles(const ImageBuffer& heights) {
    const auto differs = [&](uint8_t height) { return height != heights.pixels.front(); };
    if (std::ranges::none_of(heights.pixels, differs)) {
        return {};
    }
    ImageBuffer normals = {BumpToNormalMap(heights), heights.width, heights.height};
    for (size_t i = 0; i < normals.pixels.size(); i += 4) {
        for (size_t channel = i; channel < i + 2; channel++) {
            normals.pixels[channel] =
                static_cast<uint8_t>(std::min(256 - normals.pixels[channel], 255));
        }
        normals.pixels[i + 3] = 255;
    }
    return normals;
}

} // namespace

ImportedTextures AddModelTextures(SceneRecord& scene, const ModelScene& model, bool shareOldSlots,
                                  std::vector<int>& added) {
    // Faces without a texture show slot 0, so no picture of the model may land there.
    if (!scene.textureSlots[0].used && TextureImageBlank(scene, 0, blankTextureSize)) {
        CreateFlatBumpMap(scene, 0);
    }
    std::vector<int> shared(model.textures.size(), -1);
    const auto shareOld = [&] {
        std::vector<TextureLook> looks;
        std::ranges::transform(model.textures, std::back_inserter(looks), LookOf);
        shared = FindTextures(scene, looks);
    };
    if (shareOldSlots) {
        shareOld();
    }
    const TextureFlags shown = FindShownTextures(scene);
    ImportedTextures imported;
    std::map<int, int> slotOfTexture;
    // The user needn't wait for the copies that the project will store.
    const ScopedValue threaded(scene.threadedPngEncoding, true);
    for (size_t i = 0; i < model.textures.size(); i++) {
        const ModelTexture& texture = model.textures[i];
        if (texture.used &&
            (!texture.picture.pixels.empty() || texture.path == generatedPicturePath)) {
            int slot = shared[i] >= 0 ? shared[i] : SlotOfTexture(scene, texture, shown, added);
            if (slot < 0 && !std::exchange(shareOldSlots, true)) {
                shareOld();
                slot = shared[i];
            }
            slotOfTexture[texture.id] = std::max(slot, 0);
            imported.withoutRoom += slot < 0 ? 1 : 0;
        } else if (texture.path.empty() && texture.embedded.empty()) {
            // The system's own files list textures of their project by nothing but their slots.
            slotOfTexture[texture.id] = IsTextureSlot(texture.id) ? texture.id : 0;
        }
    }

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
    RenumberLampTextures(mesh.objectText, [&](int& texture) {
        const bool isKnown = textures.ofMaterial.contains(texture) || preserveIndices;
        texture = isKnown ? slotsOf(texture).first : noTexture;
    });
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
            ModelTexture& texture = ModelSceneAddTexture(model, slot, "");
            texture.picture = *TexturePixels(scene, slot);
            // All its pixels hold the slot's opacity, also where the file had no alpha.
            texture.picture.hasAlpha =
                texture.picture.hasAlpha || scene.textureSlots[slot].opacity < 100;
            if (scene.bumpSlots[slot].used) {
                texture.relief.normalMap = NormalsForFiles(PictureOf(scene.bumpSlots[slot]));
            }
        }
    }
}
