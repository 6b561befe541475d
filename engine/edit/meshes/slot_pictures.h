#pragma once
// The pictures under the faces of a scene.
#include <map>

#include "engine/image/texture_slots.h"

// Pixels that a slot has let go are read from its stored copy, once. The scene has to outlive it.
// Several threads may ask for pictures that were asked for before.
class SlotPictures {
public:
    explicit SlotPictures(const SceneTextures& scene) : textures(scene) {}

    const ImageBuffer& operator[](int slot); // empty: the slot has none
    const ImageBuffer* operator()(int slot); // null: the slot has none

private:
    const SceneTextures& textures;
    std::map<int, ImageBuffer> stored;
};
