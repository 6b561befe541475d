#include "engine/scene/texture_use.h"

#include <algorithm>
#include <charconv>

#include "engine/mesh/object3d.h"
#include "engine/mesh/object_swap.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/vegetation_object.h"
#include "platform/basics/text_scan.h"

namespace {

void Mark(TextureFlags& shown, int texture) {
    if (IsTextureSlot(texture)) {
        shown[texture] = true;
    }
}

// Calls use(texture) for each "NT 5" of an object's text.
template <class Use>
void ForTexturesInText(std::string_view text, const Use& use) {
    for (size_t found = text.find("NT"); found != std::string_view::npos;
         found = text.find("NT", found + 2)) {
        size_t begin = found + 2;
        while (begin < text.size() && text[begin] == ' ') {
            begin++;
        }
        int texture = -1;
        const auto error =
            std::from_chars(text.data() + begin, text.data() + text.size(), texture).ec;
        if ((found == 0 || IsBlank(text[found - 1])) && error == std::errc()) {
            use(texture);
        }
    }
}

std::array<VegetationObject*, 2> FormsOf(const Vegetal& plant) {
    return {plant.displayed.get(), plant.traced.get()};
}

} // namespace

void MarkTexturesOfMesh(const Object3D& mesh, TextureFlags& shown) {
    for (const ObjectFace& face : mesh.faces) {
        Mark(shown, face.nt);
        if (mesh.envMapped) {
            Mark(shown, face.nt2);
        }
    }
    ForTexturesInText(mesh.objectText, [&](int texture) { Mark(shown, texture); });
    for (const auto version : objectVersions) {
        if (mesh.*version != nullptr) {
            MarkTexturesOfMesh(*(mesh.*version), shown);
        }
    }
}

TextureFlags FindShownTextures(SceneRecord& scene) {
    for (const auto* table : {&scene.worldObjects, &scene.addedObjects}) {
        for (const auto& object : *table) {
            EnsureObjectLoaded(*object);
        }
    }
    return FindTexturesOfAwake(scene);
}

TextureFlags FindTexturesOfAwake(const SceneRecord& scene) {
    TextureFlags shown = {};
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        MarkTexturesOfMesh(ObjectOf(scene, {false, i}), shown);
        if (scene.worldSkeletons[i] != nullptr) {
            Mark(shown, scene.worldStates[i].secondTexture);
        }
    }
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        MarkTexturesOfMesh(ObjectOf(scene, {true, i}), shown);
    }
    for (const Vegetal& plant : scene.vegetals) {
        for (const VegetationObject* form : FormsOf(plant)) {
            if (form == nullptr) {
                continue;
            }
            for (const int texture : form->levelTextures) {
                Mark(shown, texture);
            }
            for (const int texture : form->levelBumpTextures) {
                Mark(shown, texture);
            }
        }
    }
    Mark(shown, scene.glassTexture);
    if (scene.pointCloudTexture > 0) {
        Mark(shown, scene.pointCloudTexture);
    }
    return shown;
}

int FindFreeSlot(const SceneRecord& scene) {
    return FindFreeSlot(scene, FindTexturesOfAwake(scene));
}

int FindFreeSlot(const SceneRecord& scene, const TextureFlags& shown) {
    const auto isShown = [&](int slot) { return slot == textureOfNewObjects || shown[slot]; };
    int free = -1;
    for (int i = textureSlotCount - 1; i >= 0; i--) {
        const bool isFree = !scene.textureSlots[i].used && !scene.bumpSlots[i].used;
        if (isFree && (free < 0 || isShown(free) || !isShown(i))) {
            free = i;
        }
    }
    return free;
}

int FindFreeSlots(const SceneRecord& scene, int count) {
    const int first =
        std::max(EndOfUsedSlots(scene, FindTexturesOfAwake(scene)), textureOfNewObjects + 1);
    return first + count <= textureSlotCount ? first : EndOfUsedSlots(scene);
}

int EndOfUsedSlots(const SceneTextures& textures, const TextureFlags& shown) {
    int end = textureSlotCount;
    while (end > 0 && !textures.textureSlots[end - 1].used && !textures.bumpSlots[end - 1].used &&
           !shown[end - 1]) {
        end--;
    }
    return end;
}
