#include "engine/edit/meshes/slot_pictures.h"

const ImageBuffer& SlotPictures::operator[](int slot) {
    static const ImageBuffer none;
    if (!IsTextureSlot(slot) || !textures.textureSlots[slot].used) {
        return none;
    }
    const SceneTextureSlot& texture = textures.textureSlots[slot];
    if (!texture.picture->pixels.empty()) {
        return *texture.picture;
    }
    const auto [entry, isNew] = stored.try_emplace(slot);
    if (isNew && !LoadStoredPicture(texture, AlphaOfOpacity(texture.opacity), entry->second)) {
        entry->second = {};
    }
    return entry->second;
}

const ImageBuffer* SlotPictures::operator()(int slot) {
    const ImageBuffer& picture = (*this)[slot];
    return picture.pixels.empty() ? nullptr : &picture;
}
