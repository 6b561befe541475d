#include "engine/scene/bump_maps.h"

#include <utility>

#include "engine/scene/prelit_textures.h"
#include "engine/scene/scene_record.h"

namespace {

// Replaces a texture of the device; without pixels it is only freed.
void ShowMap(const TextureActions& actions, int texture, const ImageBuffer& size,
             std::span<const uint8_t> rgba) {
    if (actions.freeTexture) {
        actions.freeTexture(texture);
    }
    if (actions.createTexture && !rgba.empty()) {
        actions.createTexture(texture, size.width, size.height, rgba, true);
    }
}

} // namespace

void SetBumpMapFromHeights(SceneRecord& scene, int slot, const ImageBuffer& heights) {
    if (!IsTextureSlot(slot) || !scene.bumpMapping) {
        return;
    }
    const TextureActions& actions = scene.textureActions;
    ImageBuffer prepared = std::exchange(scene.bumpSlots[slot].normalMap, {});
    const bool fits = prepared.width == heights.width && prepared.height == heights.height;
    ShowMap(actions, slot + normalMapOffset, heights,
            fits ? std::move(prepared.pixels) : BumpToNormalMap(heights));
    BuildPrelitTexture(scene, slot, heights);

    const bool relief = scene.bumpMode != 0 && !heights.pixels.empty();
    const PictureRect whole = {0, 0, heights.width, heights.height};
    const ImageBuffer softened = relief ? SoftenedHeights(heights) : ImageBuffer();
    ShowMap(actions, slot + displaceMapOffset, heights,
            relief ? DisplaceMap(softened, whole) : std::vector<uint8_t>());
    ShowMap(actions, slot + horizonMapOffset, heights,
            relief ? HorizonMap(softened, whole) : std::vector<uint8_t>());
}

void UpdateBumpRect(SceneRecord& scene, int slot, const PictureRect& rect) {
    if (!IsTextureSlot(slot) || !scene.bumpMapping || !scene.textureActions.updateTexture) {
        return;
    }
    const ImageBuffer& heights = *scene.bumpSlots[slot].picture.Held();
    const PictureRect area = ClippedToPicture(rect, heights);
    if (area.width == 0 || heights.pixels.empty()) {
        return;
    }
    const auto update = [&](int texture, std::span<const uint8_t> rgba) {
        scene.textureActions.updateTexture(texture, area.x, area.y, area.width, area.height, rgba);
    };
    update(slot + normalMapOffset, BumpToNormalMap(heights, area));
    if (scene.bumpMode != 0) {
        const ImageBuffer softened = SoftenedHeights(heights);
        update(slot + displaceMapOffset, DisplaceMap(softened, area));
        update(slot + horizonMapOffset, HorizonMap(softened, area));
    }
}
