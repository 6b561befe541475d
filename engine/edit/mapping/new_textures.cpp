#include "engine/edit/mapping/new_textures.h"

#include "engine/scene/scene_textures.h"

std::optional<int> FindFreeTexture(const SceneRecord& scene) {
    const int texture = CountTextureSlots(scene);
    return IsTextureSlot(texture) ? std::optional(texture) : std::nullopt;
}

Outcome NoFreeTexture() {
    return Refused("There is no room for another texture: all " + std::to_string(textureSlotCount) +
                   " numbers are used.");
}

bool FillTexture(SceneRecord& scene, int texture, const ImageBuffer& picture) {
    if (picture.pixels.empty() || !TextureImageSet(scene, texture, picture, {})) {
        return false;
    }
    CreateFlatBumpMap(scene, texture);
    return true;
}

const ImageBuffer* TexturePixels(const SceneRecord& scene, int texture, ImageBuffer& loaded) {
    if (!IsTextureSlot(texture) || !scene.textureSlots[texture].used) {
        return nullptr;
    }
    const SceneTextureSlot& slot = scene.textureSlots[texture];
    if (!slot.picture->pixels.empty()) {
        return &*slot.picture;
    }
    return LoadStoredPicture(slot, AlphaOfOpacity(slot.opacity), loaded) ? &loaded : nullptr;
}

void TakeGeometry(Object3D& mesh, Object3D& copy) {
    mesh.vertices = std::move(copy.vertices);
    mesh.faces = std::move(copy.faces);
    mesh.keys = std::move(copy.keys);
    mesh.sortWindow = copy.sortWindow;
    mesh.hasNeighbours = false;
    mesh.changed = true;
}
