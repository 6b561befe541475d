#include "engine/edit/textures/equal_textures.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <tuple>

#include "engine/image/picture_shapes.h"
#include "engine/image/slot_pictures.h"
#include "platform/jobs/jobs.h"

namespace {

// The slot's colour is known for most pictures whose pixels were let go. JPEG 2000 copies made
// since then differ a little.
bool MayHaveColour(uint32_t slotColour, const ImageBuffer& picture) {
    constexpr uint32_t unknownColours[] = {0, 0xff707070};
    constexpr int tolerance = 16;
    if (std::ranges::find(unknownColours, slotColour) != std::end(unknownColours)) {
        return true;
    }
    const uint32_t colour = SampledColour(picture);
    return std::ranges::all_of(std::array{0, 8, 16}, [&](int shift) {
        const auto channel = [shift](uint32_t rgba) {
            return static_cast<int>(rgba >> shift & 255);
        };
        return std::abs(channel(slotColour) - channel(colour)) <= tolerance;
    });
}

// As far as can be told without its pixels.
bool MayShow(const SceneTextureSlot& slot, const TextureLook& look) {
    const auto values = [](const TextureSettings& settings) {
        return std::tie(settings.opacity, settings.glowMode, settings.red, settings.green,
                        settings.blue);
    };
    const TextureSettings settings = TextureSettingsOf(slot);
    return slot.used && look.picture != nullptr && !look.picture->pixels.empty() &&
           slot.picture->width == look.picture->width &&
           slot.picture->height == look.picture->height &&
           values(settings) == values(look.settings) &&
           look.storedFlags.value_or(slot.storedFlags) == slot.storedFlags &&
           (slot.picture.HoldsPixels() || MayHaveColour(slot.averageColor, *look.picture));
}

// Those without a relief get heights of 0 when they are saved.
bool IsFlat(const ImageBuffer& heights) {
    return std::ranges::count(heights.pixels, 0) == std::ssize(heights.pixels);
}

bool HasRelief(const SceneTextures& scene, int slot, const TextureLook& look) {
    if (look.relief == nullptr) {
        return true;
    }
    const CopyOnWrite<ImageBuffer> own = BumpPixels(scene, slot), wanted = SlotPixels(*look.relief);
    return (own->width == wanted->width && own->pixels == wanted->pixels) ||
           (IsFlat(*own) && IsFlat(*wanted));
}

} // namespace

bool ShowsTexture(const SceneTextures& scene, int slot, const TextureLook& look) {
    return IsTextureSlot(slot) && MayShow(scene.textureSlots[slot], look) &&
           TexturePixels(scene, slot)->pixels == look.picture->pixels &&
           HasRelief(scene, slot, look);
}

std::vector<int> FindTextures(const SceneTextures& scene, std::span<const TextureLook> looks) {
    std::vector<int> slots;
    for (const TextureLook& look : looks) {
        slots.push_back(ShowsTexture(scene, look.likelySlot, look) ? look.likelySlot : -1);
    }
    std::vector<std::vector<size_t>> shown(textureSlotCount);
    ParallelFor(textureSlotCount - 1, 1, [&](int i, int) {
        const int slot = i + 1;
        for (size_t look = 0; look < looks.size(); look++) {
            if (slots[look] < 0 && ShowsTexture(scene, slot, looks[look])) {
                shown[slot].push_back(look);
            }
        }
    });
    for (int slot = textureSlotCount - 1; slot > 0; slot--) {
        for (const size_t look : shown[slot]) {
            slots[look] = slot;
        }
    }
    return slots;
}
