#include "engine/scene/texture_pixels.h"
#include "engine/image/slot_pictures.h"
#include "engine/scene/scene_record.h"

#include <algorithm>
#include <cstdlib>

namespace {

// Without pixels: it has none.
CopyOnWrite<ImageBuffer> PixelsOfMap(const SceneRecord& scene, PixelMap map) {
    return map.bump ? BumpPixels(scene, map.slot) : TexturePixels(scene, map.slot);
}

// Null: it has no pixels.
ImageBuffer* PictureToWrite(SceneRecord& scene, PixelMap map) {
    if (!IsTextureSlot(map.slot)) {
        return nullptr;
    }
    SceneTextureSlot& slot = (map.bump ? scene.bumpSlots : scene.textureSlots)[map.slot];
    ImageBuffer* picture = slot.used ? &EditSlotPixels(slot) : nullptr;
    if (picture == nullptr || picture->pixels.empty()) {
        return nullptr;
    }
    TextureSlotExtra& extra = scene.slotExtras[map.slot];
    (map.bump ? extra.heightsChanged : extra.pixelsChanged) = true;
    return picture;
}

bool HasChannel(const ImageBuffer& picture, int channel) {
    return picture.grey || (channel >= 0 && channel < 4);
}

size_t ByteAt(const ImageBuffer& picture, int x, int y, int channel) {
    const size_t pixel = static_cast<size_t>(y) * picture.width + x;
    return picture.grey ? pixel : 4 * pixel + channel;
}

PixelRectangle Inside(const PixelRectangle& rectangle, const ImageBuffer& picture) {
    return {std::max(rectangle.left, 0), std::max(rectangle.top, 0),
            std::min(rectangle.right, picture.width), std::min(rectangle.bottom, picture.height)};
}

int Combined(int target, int source, PixelCombination combination) {
    switch (combination) {
        case PixelCombination::Copy:
        case PixelCombination::CopyToo:
            return source;
        case PixelCombination::Add:
            return target + source;
        case PixelCombination::Multiply:
            return target * source / 256;
        case PixelCombination::Subtract:
            return std::max(target - source, 0);
        case PixelCombination::Difference:
            return std::abs(target - source);
    }
    return target;
}

} // namespace

int ReadTexturePixel(const SceneRecord& scene, PixelMap map, int x, int y, int channel) {
    const CopyOnWrite<ImageBuffer> shared = PixelsOfMap(scene, map);
    const ImageBuffer& picture = *shared;
    if (picture.pixels.empty()) {
        return -1;
    }
    const bool isInside = x >= 0 && x < picture.width && y >= 0 && y < picture.height;
    return isInside && HasChannel(picture, channel) ? picture.pixels[ByteAt(picture, x, y, channel)]
                                                    : -1;
}

void FillTexturePixels(SceneRecord& scene, PixelMap map, PixelRectangle rectangle, int channel,
                       int value) {
    ImageBuffer* picture = PictureToWrite(scene, map);
    if (picture == nullptr || !HasChannel(*picture, channel)) {
        return;
    }
    rectangle = Inside(rectangle, *picture);
    for (int y = rectangle.top; y < rectangle.bottom; y++) {
        for (int x = rectangle.left; x < rectangle.right; x++) {
            picture->pixels[ByteAt(*picture, x, y, channel)] = static_cast<uint8_t>(value);
        }
    }
}

void CombineTexturePixels(SceneRecord& scene, PixelMap map, PixelRectangle rectangle,
                          int sourceSlot, PixelCombination combination) {
    const CopyOnWrite<ImageBuffer> shared = PixelsOfMap(scene, {sourceSlot, map.bump});
    const ImageBuffer& source = *shared;
    ImageBuffer* target = source.pixels.empty() ? nullptr : PictureToWrite(scene, map);
    if (target == nullptr) {
        return;
    }
    const int channels = target->grey ? 1 : combination == PixelCombination::Difference ? 4 : 3;
    rectangle = Inside(Inside(rectangle, *target), source);
    for (int y = rectangle.top; y < rectangle.bottom; y++) {
        for (int x = rectangle.left; x < rectangle.right; x++) {
            for (int channel = 0; channel < channels; channel++) {
                uint8_t& byte = target->pixels[ByteAt(*target, x, y, channel)];
                byte = static_cast<uint8_t>(
                    Combined(byte, source.pixels[ByteAt(source, x, y, channel)], combination));
            }
        }
    }
}
