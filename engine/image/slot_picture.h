#pragma once

// The picture of a texture slot, whose pixels may be let go while its size stays.

#include <utility>

#include "engine/image/image_buffer.h"
#include "platform/basics/copy_on_write.h"

// What is known of a picture without its pixels.
struct PictureShape {
    int width = 0, height = 0;
    bool hasAlpha = false, grey = false;

    PictureShape(const ImageBuffer& picture)
        : width(picture.width),
          height(picture.height),
          hasAlpha(picture.hasAlpha),
          grey(picture.grey) {}
    const PictureShape* operator->() const { return this; }
};

// Gives everybody its shape: `slot.picture->width`. Whoever reads pixels asks SlotPixels
// (slot_pictures.h), and who paints asks EditSlotPixels.
class SlotPicture {
public:
    SlotPicture() = default;
    SlotPicture(ImageBuffer picture) : held(std::move(picture)) {}
    SlotPicture(CopyOnWrite<ImageBuffer> picture) : held(std::move(picture)) {}

    PictureShape operator*() const { return *held; }
    PictureShape operator->() const { return *held; }

    // For code that loads, stores, shows or releases pixels: what is in memory now. That may be
    // none of them, though the texture has some.
    bool HoldsPixels() const { return !held->pixels.empty(); }
    const CopyOnWrite<ImageBuffer>& Held() const { return held; }
    ImageBuffer& EditHeld() { return held.Edit(); }

private:
    CopyOnWrite<ImageBuffer> held;
};
