#pragma once

// How everybody reads the pixels of a scene's texture slots.
//
// Slots let their pixels go once a project is shown; they are then read from the stored copy. What
// was read lately is kept for all, up to a limit, so it is fine to ask for each click or texel.

#include <array>
#include <mutex>

#include "engine/image/texture_slots.h"

// Of the slot's size, also where a larger picture is stored. They stay as they are while the caller
// holds them, whatever becomes of the slot. Without pixels: it has none that can be read. Jobs ask
// for those of their own copies of the slots.
CopyOnWrite<ImageBuffer> SlotPixels(const SceneTextureSlot& slot);
// The same by number. Slots that are free or don't exist have none.
CopyOnWrite<ImageBuffer> TexturePixels(const SceneTextures& textures, int slot);
CopyOnWrite<ImageBuffer> BumpPixels(const SceneTextures& textures, int slot);

// Lets go of all that was read: it holds on to the files of projects that are gone.
void ForgetPixels();
// Once a frame: lets go of what nobody has asked for in a minute.
void ForgetIdlePixels();

// For work that reads many texels: holds each picture as it was when it was first asked for. The
// textures have to outlive it, and to stay as they are while several threads ask.
class SlotPictures {
public:
    explicit SlotPictures(const SceneTextures& scene) : textures(scene) {}

    const ImageBuffer& operator[](int slot); // empty: the slot has none
    const ImageBuffer* operator()(int slot); // null: the slot has none
    const ImageBuffer& Heights(int slot);    // empty: the slot has none

private:
    struct Held {
        std::once_flag isRead;
        CopyOnWrite<ImageBuffer> picture;
    };
    using HeldPictures = std::array<Held, textureSlotCount>;

    static const ImageBuffer& Hold(HeldPictures& held, const std::vector<SceneTextureSlot>& slots,
                                   int slot);

    const SceneTextures& textures;
    HeldPictures pictures, heights;
};
